import { make } from './elements.ts';

/** Offers the user a text to keep as a file; they are asked where it goes. */
export function offerFile(name: string, text: string): void {
  make('a', { href: `data:text/plain,${encodeURIComponent(text)}`, download: name }).click();
}
