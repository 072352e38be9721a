import { make } from './elements.ts';

/** Offers a text as a file to save; a system dialog asks where. */
export function offerFile(name: string, text: string): void {
  make('a', { href: `data:text/plain,${encodeURIComponent(text)}`, download: name }).click();
}
