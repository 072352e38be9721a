import { QelError } from '../shared/errors.ts';

/** The online source of maps. Neither value ever reaches a page. */
export interface MapGateway {
  readonly origin: string;
  readonly token: string;
}

const TOKEN = /^[\w-]{32,256}$/;
const LOOPBACK = /^(localhost|127\.0\.0\.1|\[::1\])$/;

/**
 * Reads where the map gateway is, and removes its token from the environment, so that no child process gets it. Returns
 * undefined if no gateway is set up.
 */
export function takeMapGateway(
  environment: NodeJS.ProcessEnv,
  { isPackaged }: { readonly isPackaged: boolean },
): MapGateway | undefined {
  const { MAP_GATEWAY_ORIGIN: address = '', MAP_APP_ACCESS_TOKEN: givenToken = '' } = environment;
  delete environment.MAP_APP_ACCESS_TOKEN;
  if (!address.trim()) return undefined;
  const origin = readOrigin(address.trim(), isPackaged);
  if (!origin) {
    throw new QelError(
      'QEL_MAP_GATEWAY_INVALID',
      'MAP_GATEWAY_ORIGIN must be an HTTPS origin such as https://maps.example.org.',
    );
  }
  const token = givenToken.trim();
  if (!TOKEN.test(token)) {
    throw new QelError('QEL_MAP_GATEWAY_INVALID', 'A valid QEL map application access token is required');
  }
  return { origin, token };
}

/** Over plain HTTP the token would travel in the clear; only a developer's own computer is exempt. */
function readOrigin(address: string, isPackaged: boolean): string | undefined {
  if (!URL.canParse(address)) return undefined;
  const { protocol, hostname, origin, href } = new URL(address);
  const isLocal = !isPackaged && protocol === 'http:' && LOOPBACK.test(hostname);
  return (protocol === 'https:' || isLocal) && href === `${origin}/` ? origin : undefined;
}
