/** A text without a first heading that only repeats its title, for readers who see the title above it. */
export const withoutTitle = (body: string, title: string): string => {
  const [line, heading = ''] = /^\s*#[ \t]+(.*?)[ \t]*(?:\r?\n|$)\s*/.exec(body) ?? []
  const plain = plainForm(heading)
  return line && plain && plainForm(title).startsWith(plain) ? body.slice(line.length) : body
}

/** Its letters and digits, in any script. */
const plainForm = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim()
