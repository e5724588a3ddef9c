const FNV_OFFSET = 2_166_136_261
const FNV_PRIME = 16_777_619

/** The FNV-1a hash of a text, never 0. All computers, with any version of the app, have to find the same. */
export const hashOf = (text: string): number => {
  let hash = FNV_OFFSET
  for (const character of text) hash = Math.imul(hash ^ character.charCodeAt(0), FNV_PRIME)
  return hash >>> 0 || 1
}
