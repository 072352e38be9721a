import { channel } from './define.ts';

export const searchChannels = {
  globalSearch: channel('globalSearch:query', 'viewer', (query: string) => ({ query })),
} as const;
