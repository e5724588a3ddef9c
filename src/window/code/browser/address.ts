const SCHEME = /^[a-z]+:\/\//i
const HOST = /^[\p{L}\d_-]+(?:\.[\p{L}\d_-]+)+(?::\d+)?(?:\/.*)?$/u

/** What the person typed as an address to open: theirs, a host's, or a search on the start page's site. */
export const addressOf = (typed: string, home: string): string | undefined => {
  const text = typed.trim()
  if (!text || SCHEME.test(text)) return text || undefined
  if (text.startsWith('localhost')) return `http://${text}`
  if (HOST.test(text)) return `https://${text}`
  return `${new URL(home).origin}/search?q=${encodeURIComponent(text)}`
}
