const MAX_IMAGES = 24;
const MAX_BYTES = 8 * 1024 * 1024;

const bytesOf = (image: string): number => image.length * 2;

export interface PhotoCache {
  /** Returns the cached thumbnail, or runs `request` once for everyone who asks meanwhile. '' is never cached. */
  load(key: string, request: () => Promise<string>): Promise<string>;
}

/** Keeps the most recently used thumbnails, so that a large case never holds all of them at once. */
export function createPhotoCache(): PhotoCache {
  /** From the least to the most recently used. */
  const images = new Map<string, string>();
  const pending = new Map<string, Promise<string>>();
  let bytes = 0;

  function keep(key: string, image: string): string {
    if (!image || bytesOf(image) > MAX_BYTES) return image;
    for (const [oldKey, oldImage] of images) {
      if (images.size < MAX_IMAGES && bytes + bytesOf(image) <= MAX_BYTES) break;
      images.delete(oldKey);
      bytes -= bytesOf(oldImage);
    }
    images.set(key, image);
    bytes += bytesOf(image);
    return image;
  }

  return {
    async load(key, request) {
      const cached = images.get(key);
      if (cached) {
        images.delete(key);
        images.set(key, cached);
        return cached;
      }
      const answer =
        pending.get(key) ??
        request()
          .then((image) => keep(key, image))
          .finally(() => pending.delete(key));
      pending.set(key, answer);
      return answer;
    },
  };
}
