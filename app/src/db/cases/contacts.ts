import { searchForm } from '../../shared/text.ts';
import { readText } from '../../shared/values/read.ts';

/** The shortest phone number that tells people apart. */
const SHORTEST = 7;

/** Anything but digits, blanks, brackets, dots and hyphens, behind the first character. */
const SEVERAL_PARTS = /.[^\d\s().-]/s;

interface Phone {
  readonly digits: string;
  /** As it was typed, with what belongs to it. */
  readonly text: string;
  /** Only the number itself. */
  readonly number: string;
}

/** With a country code and the zero that is dialled without it. */
const LONGEST = 16;

/**
 * The phone numbers in a field, which may hold several: "0171 5551234 / 030 998877". What is too short for a number of
 * its own belongs to the one before it, as in "0171/5551234" or "5550101 ext. 22". In "01234 567890/567891" it is only
 * shown with that one: it's another number of the same area.
 */
export function phonesIn(value: unknown): Phone[] {
  const text = readText(value);
  if (!SEVERAL_PARTS.test(text)) {
    const digits = digitsOf(text);
    return digits.length < SHORTEST ? [] : [{ digits, text, number: text }];
  }
  // First at commas, words and the like: a slash may also stand within a number.
  const numbers = joinShort(text.split(/(?=[^\d\s()./-])/)).flatMap((part) =>
    joinShort(part.split(/(?=\/)/)),
  );
  const phones: { readonly digits: string; readonly number: string; text: string }[] = [];
  let rest = '';
  for (const part of numbers) {
    const digits = digitsOf(part);
    const last = phones.at(-1);
    if (digits.length >= SHORTEST) phones.push({ digits, number: trimNumber(part), text: rest + part });
    else if (last) last.text += part;
    else rest += part;
  }
  const isOne = phones.length === 1;
  const shown = phones.map((phone) => ({ ...phone, text: isOne ? text : trimNumber(phone.text) }));
  return [...new Map(shown.map((phone) => [phone.digits, phone])).values()];
}

/** From the first digit to the last. */
const trimNumber = (text: string): string => /[+(]*\d.*\d/s.exec(text)?.[0] ?? text;

/** Joins the parts of a text that are no phone numbers of their own. */
function joinShort(parts: readonly string[]): string[] {
  // Behind an area code, a slash leads to the rest of the number, which begins with neither 0 nor +.
  const hasAreaCode = /^\D*(?:\+|0)/.test(parts.join(''));
  const isRest = (part: string) => hasAreaCode && /^\/[\s(]*[1-9]/.test(part);
  const numbers = [''];
  for (const part of parts) {
    const last = numbers.at(-1) ?? '';
    const joined = `${last}${part}`;
    const areWhole = [last, part].every((one) => digitsOf(one).length >= SHORTEST);
    const isTooLong = part.startsWith('/') && digitsOf(joined).length > LONGEST;
    // As in "01234 567890/567891/567892".
    const areOfSameArea = isRest(last) && isRest(part);
    if (isTooLong || areOfSameArea || (areWhole && !isRest(part))) numbers.push(part);
    else numbers[numbers.length - 1] = joined;
  }
  return numbers;
}

const digitsOf = (text: string): string => text.replace(/\D/g, '');

/** The e-mail addresses in a field, in the form in which they are compared. */
export function emailsIn(value: unknown): string[] {
  const text = searchForm(readText(value));
  if (text.indexOf('@') === text.lastIndexOf('@')) return text.includes('@') ? [text] : [];
  const addresses = text.split(/[\s,;]+/).filter((part) => part.includes('@'));
  return addresses.length > 1 ? [...new Set(addresses)] : [text];
}
