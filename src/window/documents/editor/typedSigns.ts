/** Signs of Markdown that become a format as they are typed or pasted. */
import type { PasteRule } from '@tiptap/core'
import { InputRule, markInputRule, markPasteRule } from '@tiptap/core'
import type { MarkType } from '@tiptap/pm/model'

const SIGNS: Readonly<Record<string, readonly string[]>> = {
  bold: ['**', '__'],
  italic: ['*', '_'],
  strike: ['~~'],
}

type Rules = {
  addInputRules?: (this: { readonly type: MarkType }) => InputRule[]
  addPasteRules?: (this: { readonly type: MarkType }) => PasteRule[]
}

/** In place of a format's own rules, which take "12 * 30 * 4" for a text in italics. */
export const typedSigns = (format: string): Rules => {
  const signs = SIGNS[format]
  if (!signs) return {}
  const patterns = signs.map(aroundWords)
  return {
    addInputRules() {
      return patterns.map(words => markInputRule({ find: new RegExp(`${words}$`), type: this.type }))
    },
    addPasteRules() {
      return patterns.map(words => markPasteRule({ find: new RegExp(words, 'g'), type: this.type }))
    },
  }
}

/** Beside a blank on their inner side, signs stand for themselves, as in Markdown. */
const aroundWords = (sign: string): string => {
  const [one = ''] = sign
  const escaped = sign.replaceAll('*', String.raw`\*`)
  return String.raw`(?:^|\s)(${escaped}(?!\s)([^${one}]+)(?<!\s)${escaped})`
}

/**
 * A footnote's mark, as those look that the text has already: "[^2]". With a backslash, as any other text would be
 * written, it would be no footnote, and a page to print would leave out what it says.
 */
export const typedFootnotes: Rules = {
  addInputRules() {
    const { type } = this
    const mark = new InputRule({
      find: new RegExp(`${FOOTNOTE}$`),
      handler: ({ state: { tr, schema, selection }, range, match: [written] }) => {
        const marks = type.create().addToSet(selection.$from.marks())
        tr.replaceWith(range.from, range.to, schema.text(written, marks))
      },
    })
    return [mark]
  },
  addPasteRules() {
    return [markPasteRule({ find: new RegExp(FOOTNOTE, 'g'), type: this.type })]
  },
}

const FOOTNOTE = String.raw`(\[\^[^\s[\]]+\])`
