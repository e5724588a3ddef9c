/**
 * Markdown has no raised or lowered text. Numbers that stand so elsewhere get signs of their own, or "10³" would be
 * pasted as "103".
 */
export const withRaisedNumbers = (html: string): string =>
  html.replaceAll(/<(su[pb])\b[^>]*>([^]*?)<\/\1>/gi, (_, tag: string, inside: string) => {
    const signs = tag.toLowerCase() === 'sup' ? RAISED : LOWERED
    return inside.replaceAll(/<[^>]*>|[^<]+/g, part =>
      /^\s*[-+−–]?[\d()]+\s*$/.test(part)
        ? Array.from(part, sign => signs[PLAIN.indexOf(sign)] ?? sign).join('')
        : part,
    )
  })

const PLAIN = '0123456789()+-−–'
const RAISED = '⁰¹²³⁴⁵⁶⁷⁸⁹⁽⁾⁺⁻⁻⁻'
const LOWERED = '₀₁₂₃₄₅₆₇₈₉₍₎₊₋₋₋'
