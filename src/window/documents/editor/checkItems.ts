/** Items of a list that can be ticked. They are ordinary items, since lists mix both kinds. */
import type { CommandProps, NodeViewRenderer } from '@tiptap/core'
import { Extension, findParentNode, InputRule } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { NodeRange } from '@tiptap/pm/model'
import type { EditorState, Selection, Transaction } from '@tiptap/pm/state'
import { liftTarget } from '@tiptap/pm/transform'
import { selectedText } from './selectedText'

type ListKind = 'bullets' | 'numbers' | 'checks'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    checkItems: {
      /** Makes what is selected a list of this kind, or ordinary text again. */
      toggleListKind: (kind: ListKind) => ReturnType
    }
  }
}

const isList = ({ type }: Node): boolean => type.name.endsWith('List')

/** The blocks that the selection reaches over, when there are lists among them. Within one list there are none. */
const blocksWithLists = ({ $from, $to }: Selection): NodeRange | undefined => {
  const range = $from.blockRange($to)
  if (!range || isList(range.parent) || range.parent.type.name === 'listItem') return undefined
  const blocks = range.parent.children.slice(range.startIndex, range.endIndex)
  return blocks.length > 1 && blocks.some(isList) ? range : undefined
}

/** The kind of the list that the whole selection is in. */
export const listKind = (state: EditorState): ListKind | undefined => {
  const selection = selectedText(state)
  if (blocksWithLists(selection)) return undefined
  const item = findParentNode(({ type }) => type.name === 'listItem')(selection)
  if (!item) return undefined
  if (item.node.attrs.checked !== null) return 'checks'
  return selection.$from.node(item.depth - 1).type.name === 'orderedList' ? 'numbers' : 'bullets'
}

export const CheckItems = Extension.create({
  name: 'checkItems',
  // Before the list's own Enter.
  priority: 200,
  addGlobalAttributes: () => [
    {
      types: ['listItem'],
      attributes: {
        checked: {
          default: null,
          parseHTML: readChecked,
          // For what is cut out here and put in again; on the page the item has a box.
          renderHTML: ({ checked }) => (checked === null ? {} : { 'data-checked': String(checked) }),
        },
      },
    },
  ],
  addCommands: () => ({
    toggleListKind:
      kind =>
      ({ chain, state }) => {
        const now = listKind(state)
        if (now === kind) return chain().command(setChecked(noBox, false)).command(outOfLists).run()
        const type = kind === 'numbers' ? 'orderedList' : 'bulletList'
        const isThat = now !== undefined && findParentNode(isList)(state.selection)?.node.type.name === type
        const blocks = blocksWithLists(state.selection)
        const list = blocks
          ? chain().command(intoOneList(blocks, type))
          : isThat
            ? chain()
            : chain().toggleList(type, 'listItem')
        // What is ticked stays so.
        const box = kind === 'checks' ? (checked: boolean | null) => checked ?? false : noBox
        return list.command(setChecked(box, now !== undefined)).run()
      },
  }),
  addInputRules: () => [
    new InputRule({
      find: /^\[([ x])\]\s$/i,
      handler: ({ range, match, chain, state }) => {
        const isItem = listKind(state) !== undefined && state.selection.$from.index(-1) === 0
        const list = chain().deleteRange(range)
        if (!isItem) list.toggleList('bulletList', 'listItem')
        list.command(setChecked(() => match[1] !== ' ', false)).run()
      },
    }),
  ],
  addKeyboardShortcuts() {
    return {
      // An item behind a ticked one is still to be done.
      Enter: () =>
        listKind(this.editor.state) === 'checks' &&
        this.editor.commands.splitListItem('listItem', { checked: false }),
    }
  },
})

const readChecked = (item: HTMLElement): boolean | null =>
  item.dataset.checked ? item.dataset.checked === 'true' : boxIn(item)

const boxIn = (item: HTMLElement): boolean | null =>
  item.querySelector<HTMLInputElement>(':scope > input[type="checkbox"], :scope > p > input[type="checkbox"]')
    ?.checked ?? null

const noBox = (): null => null

/** Lists keep their items, and every other block becomes one. */
const intoOneList =
  ({ $from, parent, depth, startIndex, endIndex }: NodeRange, type: string) =>
  ({ tr }: { readonly tr: Transaction }): true => {
    const { [type]: list, listItem } = tr.doc.type.schema.nodes
    if (!list || !listItem) throw new Error(`There is no ${type}`)
    // From the end, so that the places before stay what they are.
    for (let at = endIndex - 1; at >= startIndex; at--) {
      const block = parent.child(at)
      const place = $from.posAtIndex(at, depth)
      if (isList(block)) tr.setNodeMarkup(place, list, block.attrs)
      else {
        const [start, end] = [place, place + block.nodeSize].map(edge => tr.doc.resolve(edge))
        if (start && end) tr.wrap(new NodeRange(start, end, depth), [{ type: list }, { type: listItem }])
      }
      if (at < endIndex - 1) tr.join(place + (tr.doc.nodeAt(place)?.nodeSize ?? 0))
    }
    return true
  }

/** Takes what is selected out of its list, and whatever else is selected then out of the lists within that. */
const outOfLists = ({ tr, commands }: CommandProps): boolean => {
  if (!commands.liftListItem('listItem')) return false
  for (let blocks = blocksWithLists(tr.selection); blocks; blocks = blocksWithLists(tr.selection)) {
    const { $from, parent, depth, startIndex } = blocks
    const at = parent.children.findIndex((block, index) => index >= startIndex && isList(block))
    const place = $from.posAtIndex(at, depth)
    const list = parent.child(at)
    // All its items become one, whose blocks can leave at once.
    let end = place + list.nodeSize - 1
    for (const item of list.children.slice(1).toReversed()) tr.join((end -= item.nodeSize))
    const first = tr.doc.resolve(place + 2)
    const all = new NodeRange(first, tr.doc.resolve(first.end()), depth + 2)
    const target = liftTarget(all)
    if (target === null) break
    tr.lift(all, target)
  }
  return true
}

/** Changes the boxes of the items that hold the selected text, or of all in their list. */
const setChecked =
  (change: (checked: boolean | null) => boolean | null, wholeList: boolean) =>
  ({ tr }: { readonly tr: Transaction }): true => {
    const { from, to } = tr.selection
    const items = new Set<number>()
    tr.doc.nodesBetween(from, to, (node, place) => {
      const at = tr.doc.resolve(place)
      if (node.isTextblock && at.parent.type.name === 'listItem') items.add(at.before())
    })
    const list = wholeList && findParentNode(isList)(tr.selection)
    if (list) list.node.forEach((_, offset) => items.add(list.start + offset))
    for (const place of items) {
      const checked = change(tr.doc.nodeAt(place)?.attrs.checked ?? null)
      tr.setNodeAttribute(place, 'checked', checked)
    }
    return true
  }

export const checkItemView: NodeViewRenderer = ({ node, view, getPos }) => {
  const item = document.createElement('li')
  const { checked } = node.attrs
  const isSameKind = (other: typeof node): boolean =>
    other.type === node.type && (other.attrs.checked === null) === (checked === null)
  if (checked === null) return { dom: item, contentDOM: item, update: isSameKind }

  const box = document.createElement('input')
  const content = document.createElement('div')
  // The browser puts the caret beside a field that stands in the text, but passes over what can't be selected.
  const frame = document.createElement('span')
  box.type = 'checkbox'
  box.className = 'check-box'
  frame.className = 'check-frame'
  frame.contentEditable = 'false'
  frame.append(box)
  item.append(frame, content)
  const show = (isDone: boolean): void => {
    box.checked = isDone
    box.disabled = !view.editable
    box.ariaLabel = isDone ? 'Done' : 'Not done'
  }
  show(checked)
  box.addEventListener('change', () => {
    const place = getPos()
    if (place !== undefined) view.dispatch(view.state.tr.setNodeAttribute(place, 'checked', box.checked))
  })
  return {
    dom: item,
    contentDOM: content,
    update: next => {
      if (!isSameKind(next)) return false
      show(next.attrs.checked)
      return true
    },
    stopEvent: ({ target }) => target === box,
    ignoreMutation: ({ type, target }) => type !== 'selection' && frame.contains(target),
  }
}
