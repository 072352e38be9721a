/** Starts the program given in the arguments once the process that holds the other end of our input has ended. */
import { spawn } from 'node:child_process';

const [program, ...args] = process.argv.slice(2);
process.stdin.resume().on('close', () => {
  if (program) spawn(program, args, { detached: true, stdio: ['ignore', 'inherit', 'inherit'] }).unref();
});
