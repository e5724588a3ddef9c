/**
 * A text from strangers without the characters that nobody sees, by which they could tell an agent more than the person who
 * let the text in. Those that shape what is seen stay: within emoji, and in scripts that are written with them.
 */
export const withoutHidden = (text: string): string => {
  const turnsDirection = RIGHT_TO_LEFT.test(text)
  return text.replaceAll(HIDDEN, (sign: string, kept = '') =>
    turnsDirection && MARKS.test(sign) ? sign : kept,
  )
}

const RIGHT_TO_LEFT = /[\p{scx=Hebr}\p{scx=Arab}\p{scx=Syrc}\p{scx=Thaa}\p{scx=Nkoo}\p{scx=Adlm}]/u
/** They set a comma or a bracket at the right end of such words, and change the order of nothing else. */
const MARKS = /^[\u061C\u200E\u200F]$/

/** Letters that look otherwise with a joiner between them, or without one. */
const JOINED =
  '[\\p{scx=Arab}\\p{scx=Hebr}\\p{scx=Syrc}\\p{scx=Mong}\\p{scx=Nkoo}\\p{scx=Deva}\\p{scx=Beng}\\p{scx=Guru}\\p{scx=Gujr}\\p{scx=Orya}\\p{scx=Taml}\\p{scx=Telu}\\p{scx=Knda}\\p{scx=Mlym}\\p{scx=Sinh}\\p{scx=Khmr}\\p{scx=Mymr}\\p{scx=Tibt}]'
/** Scripts without spaces, where a line may only break between words. */
const UNSPACED = '[\\p{scx=Thai}\\p{scx=Laoo}\\p{scx=Khmr}\\p{scx=Mymr}]'
const JOINERS = '[\\u034F\\u200C\\u200D]'

const KEPT = [
  // The flags of England, Scotland and Wales.
  '(?<=\\u{1F3F4})\\u{E0067}\\u{E0062}(?:\\u{E0065}\\u{E006E}\\u{E0067}|\\u{E0073}\\u{E0063}\\u{E0074}|\\u{E0077}\\u{E006C}\\u{E0073})\\u{E007F}',
  '(?<=\\p{Emoji})[\\uFE0E\\uFE0F]',
  '(?<=[\\p{Extended_Pictographic}\\p{Emoji_Modifier}\\uFE0F])\\u200D(?=\\p{Extended_Pictographic})',
  `(?<=${JOINED})${JOINERS}|${JOINERS}(?=${JOINED})`,
  `(?<=${UNSPACED})\\u200B(?=${UNSPACED})`,
  '(?<=\\p{scx=Mong})[\\u180B-\\u180F]',
]

const HIDDEN = new RegExp(`(${KEPT.join('|')})|[\\p{Default_Ignorable_Code_Point}\\uFFF9-\\uFFFB]`, 'gu')
