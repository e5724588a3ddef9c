/** Links in a formatted text. What leads nowhere safe can't be followed, but stays in the Markdown. */
import { Mark } from '@tiptap/core'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { Plugin } from '@tiptap/pm/state'
import { linkAddress } from '../../../shared/documents/addresses'
import { hasPairedBrackets } from '../text/toMarkdown'

export const Link = Mark.create({
  name: 'link',
  inclusive: false,
  keepOnSplit: false,
  addAttributes: () => ({ href: { default: '' }, title: { default: null } }),
  parseHTML: () => [
    { tag: 'a[data-href]', getAttrs: link => ({ href: link.dataset.href }) },
    { tag: 'a[href]', getAttrs: link => (linkAddress(link.getAttribute('href') ?? '') ? null : false) },
  ],
  // Only pages and mail addresses lead out of the text. A target would make every click follow them.
  renderHTML: ({ mark }) => {
    const { href, title } = mark.attrs
    const address = linkAddress(String(href))
    const leadsOut = address !== undefined && /^(?:https?|mailto):/i.test(address)
    return ['a', { 'data-href': href, title, ...(leadsOut && { href: address }) }, 0]
  },
  addProseMirrorPlugins: () => [typedAddresses],
})

/** The address at the end of a text, without the signs of the sentence around it. */
const addressIn = (text: string): string | undefined => {
  let address = /(?:^|[\s(])((?:https?:\/\/|www\.)[^\s<]+)$/i.exec(text)?.[1] ?? ''
  // Many an encyclopedia's page ends in a bracket that belongs to it: "/wiki/Orange_(Vaucluse)".
  while (/[?!.,:;*_~'")\]]$/.test(address) && !(address.endsWith(')') && hasPairedBrackets(address)))
    address = address.slice(0, -1)
  return /^(?:https?:\/\/|www\.)./i.test(address) ? address : undefined
}

/** A web address becomes a link when the person types on behind it. */
const typedAddresses = new Plugin({
  appendTransaction: (changes, before, after) =>
    changes.some(change => change.docChanged) ? linkTyped(before, after) : undefined,
})

const linkTyped = (
  { selection: { $from, empty } }: EditorState,
  { doc, selection, schema, tr }: EditorState,
): Transaction | undefined => {
  const { link, code, source } = schema.marks
  const typed = selection.from - $from.pos
  if (!empty || !link || !code || !source || typed < 1 || typed > MOST_TYPED || $from.parent.type.spec.code)
    return
  if (!/^\s$/.test(doc.textBetween($from.pos, selection.from, '\n', ' '))) return
  const written = $from.parent.textBetween(0, $from.parentOffset, ' ', ' ')
  const address = addressIn(written)
  if (!address) return
  const start = $from.start() + written.lastIndexOf(address)
  const end = start + address.length
  if ([link, code, source].some(mark => doc.rangeHasMark(start, end, mark))) return
  const href = address.startsWith('w') ? `http://${address}` : address
  return tr.addMark(start, end, link.create({ href }))
}

/** A new item of a list is as far behind its paragraph as one key takes the caret. */
const MOST_TYPED = 4
