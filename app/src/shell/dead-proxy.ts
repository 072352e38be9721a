import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';

let port: Promise<number> | undefined;

/**
 * A loopback port that closes every connection, for use as the browser's proxy. The host holds the port until it
 * ends: on a merely unused port, any local program could listen and give the page a way out.
 */
export function deadProxyPort(): Promise<number> {
  port ??= listen();
  return port;
}

async function listen(): Promise<number> {
  const server = createServer((socket) => socket.destroy());
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  server.on('error', () => {}); // A connection that can't be accepted is refused all the same.
  return (server.address() as AddressInfo).port;
}
