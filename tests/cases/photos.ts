/** Two small pictures, as the page would send them. */
const png = (rest: string) =>
  `data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAQAAAAECAIAAAAmkwkpAAAACXBIWXMAAAABAAAAAQBPJcTWAAAAEElEQVR4n${rest}`;
export const RED = png('GP4y8AARwzEcQCrMw/RBpGVewAAAABJRU5ErkJggg==');
export const BLUE = png('GNgYPiHhIjiAACNIw/hUmVovQAAAABJRU5ErkJggg==');

/** Decodes a data URL. */
export const bytesOf = (dataUrl: string): Buffer => Buffer.from(dataUrl.replace(/^.*,/, ''), 'base64');
