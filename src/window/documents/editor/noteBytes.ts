/** How the windows that share a note write bytes and texts into their messages. */

export const toBase64 = (bytes: Uint8Array): string =>
  btoa(Array.from(bytes, byte => String.fromCharCode(byte)).join(''))

export const fromBase64 = (text: string): Uint8Array =>
  Uint8Array.from(atob(text), byte => byte.charCodeAt(0))

/** Never 0. All windows, of any version, have to find the same. */
export const hashOf = (text: string): number => {
  let hash = 2_166_136_261
  for (const character of text) hash = Math.imul(hash ^ character.charCodeAt(0), 16_777_619)
  return hash >>> 0 || 1
}
