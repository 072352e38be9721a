/** Starts the program named in the arguments when stdin closes, which means that the parent has exited. */
import { spawn } from 'node:child_process';

const [program, ...args] = process.argv.slice(2);
process.stdin.resume().on('close', () => {
  if (program) spawn(program, args, { detached: true, stdio: ['ignore', 'inherit', 'inherit'] }).unref();
});
