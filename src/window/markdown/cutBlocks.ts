/** Cuts a text that is parsed already, so that something of the screen's own can stand between its parts. */
import type { ListItem, RootContent } from 'mdast'

declare module 'mdast' {
  interface ListItemData {
    /** It began before the cut, and has its mark there. */
    goesOn?: true
  }
}

type Blocks = readonly RootContent[]

/**
 * The blocks down to the one that holds a line, and those after it. Lists are cut between their paragraphs, at any
 * depth. Lines count from 1.
 */
export const cutBlocks = (blocks: Blocks, line: number): readonly [upTo: Blocks, after: Blocks] => {
  const at = blocks.findLastIndex(({ position }) => position !== undefined && position.start.line <= line)
  const [before, holds, after] = [blocks.slice(0, Math.max(at, 0)), blocks[at], blocks.slice(at + 1)]
  if (holds?.type === 'list') {
    const [upTo, rest] = cutBlocks(holds.children, line)
    const start = (holds.start ?? 1) + holds.children.length - rest.length
    return [
      [...before, { ...holds, children: upTo.filter(isItem) }],
      rest.length ? [{ ...holds, start, children: rest.filter(isItem) }, ...after] : after,
    ]
  }
  if (holds?.type === 'listItem') {
    const [upTo, rest] = cutBlocks(holds.children, line)
    const goesOn: ListItem = {
      ...holds,
      checked: null,
      data: { goesOn: true },
      children: rest.filter(isInItem),
    }
    return [
      [...before, { ...holds, children: upTo.filter(isInItem) }],
      rest.length ? [goesOn, ...after] : after,
    ]
  }
  return [holds ? [...before, holds] : before, after]
}

const isItem = (block: RootContent): block is ListItem => block.type === 'listItem'

/** All of an item's own blocks. It says so to the compiler, which can't know where they come from. */
const isInItem = (block: RootContent): block is ListItem['children'][number] => block.type !== 'listItem'
