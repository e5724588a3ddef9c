/** How many hues the avatars of the Focused view have; the palette numbers them from 0. */
const HUES = 10

const FNV_OFFSET = 2_166_136_261
const FNV_PRIME = 16_777_619

/** The hue of an agent, the same on every screen and after every start: the FNV-1a hash of its id. */
export const avatarHue = (key: string): number => {
  let hash = FNV_OFFSET
  for (let at = 0; at < key.length; at++) hash = Math.imul(hash ^ key.charCodeAt(at), FNV_PRIME)
  return (hash >>> 0) % HUES
}
