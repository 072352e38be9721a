/** On Windows, a path that is too long is the usual reason why a browser can't read a file. */

const LONG_PATH_LIMIT_TEXT =
  'Windows browsers cannot read files whose full path is 260 characters or longer.';
const MOVE_FOLDER_ADVICE =
  'Move the package folder closer to the drive root (for example C:\\Exports), or verify the ZIP instead, if you have one.';

export const UNREADABLE_ZIP_MESSAGE = `Could not read the ZIP file. Its full path on this computer may be too long. ${LONG_PATH_LIMIT_TEXT} Move the ZIP closer to the drive root (for example C:\\Exports) and choose it again.`;

export const longPathAdvice = (owner: 'Its' | 'Their'): string =>
  `${owner} full path on this computer may be too long. ${LONG_PATH_LIMIT_TEXT} ${MOVE_FOLDER_ADVICE}`;
