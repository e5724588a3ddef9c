/** Card ids in text: which of them stand for a card, and how their links look. */
import type { Node, Nodes, Parent, PhrasingContent, Root, RootContent } from 'mdast'
import type { BoardCard, BoardColumn } from '../../shared/board/board'
import { BOARD_COLUMNS } from '../../shared/board/board'
import { hasWords } from '../../shared/basics/words'
import { type Limits, waitsByItself } from '../../shared/standing/cardNeeds'
import type { Task } from '../../shared/tasks/tasks'
import { failedItself } from '../../shared/tasks/taskStates'

/** A card that a text can link to: one of the board, or a draft that waits for the person's choice. */
export type LinkableCard = Pick<
  BoardCard,
  'id' | 'title' | 'column' | 'taskId' | 'assignee' | 'owner' | 'needsInput' | 'blocked'
>

/** The card that each id in a text stands for: its own, or its task's. */
export type CardIndex = ReadonlyMap<string, string>

export type CardLinkStatus = BoardColumn | 'needs-you' | 'blocked'

/** A piece of text, or a link in place of a card's id. */
type Run =
  | { readonly text: string }
  | {
      readonly cardId: string
      /** As it stood in the text. */
      readonly raw: string
      /** The text names the card already, so its dot is enough. */
      readonly compact: boolean
    }

/** A link to a card as a node of the Markdown tree. */
type CardLinkNode = Node & { type: 'cardLink'; cardId: string; compact: boolean }

declare module 'mdast' {
  interface PhrasingContentMap {
    cardLink: CardLinkNode
  }
  interface RootContentMap {
    cardLink: CardLinkNode
  }
}

type TitleOf = (cardId: string) => string | undefined

/** Shorter ids are too often plain words or numbers. */
const MIN = 6

export const STATUS_TEXT: Readonly<Record<CardLinkStatus, string>> = {
  backlog: 'Backlog',
  todo: 'To do',
  doing: 'Doing',
  review: 'Review',
  done: 'Done',
  'needs-you': 'Needs you',
  blocked: 'Blocked',
}

/** The board's cards, and behind them the drafts that have none yet. */
export const linkable = (board: readonly BoardCard[], tasks: readonly Task[]): readonly LinkableCard[] => {
  const proposed = tasks.filter(({ status }) => status === 'proposed')
  if (!proposed.length) return board
  const carded = new Set(board.map(({ taskId }) => taskId))
  const drafts = proposed.filter(({ id }) => !carded.has(id))
  return drafts.length ? [...board, ...drafts.map(draftCard)] : board
}

export const draftCard = ({ id, title, agentId }: Task): LinkableCard => ({
  id,
  taskId: id,
  title,
  column: 'todo',
  assignee: agentId,
})

export const cardIndex = (cards: readonly LinkableCard[]): CardIndex => {
  const index = new Map<string, string>()
  for (const { id, taskId } of cards) {
    if (id.length >= MIN) index.set(id, id)
    if (taskId && taskId.length >= MIN && !index.has(taskId)) index.set(taskId, id)
  }
  return index
}

export const cardLinkStatus = (
  { column, needsInput, blocked }: Pick<LinkableCard, 'column' | 'needsInput' | 'blocked'>,
  task: Pick<Task, 'status' | 'result'> | undefined,
  limits: Limits = {},
): CardLinkStatus => {
  // What goes on by itself needs nobody.
  if (needsInput && waitsByItself(needsInput, limits)) return column
  if (needsInput || task?.status === 'input' || task?.status === 'proposed') return 'needs-you'
  return blocked || failedItself(task) ? 'blocked' : column
}

export const columnTitle = (column: string): string | undefined =>
  BOARD_COLUMNS.find(({ id }) => id === column)?.title

const TOKEN = /[\p{L}\p{N}][\p{L}\p{N}_-]*/gu

/** Cuts a text at the card ids in it. The context is the whole paragraph that the text stands in. */
export const splitCardIds = (
  text: string,
  index: CardIndex,
  titleOf: TitleOf,
  context = text,
): readonly Run[] => {
  const runs: Run[] = []
  let from = 0
  for (const { 0: raw, index: start } of text.matchAll(TOKEN)) {
    const cardId = index.get(raw)
    if (cardId === undefined || partOfPath(text, start, start + raw.length)) continue
    if (start > from) runs.push({ text: text.slice(from, start) })
    runs.push({ cardId, raw, compact: names(context, titleOf(cardId)) })
    from = start + raw.length
  }
  if (from < text.length || !runs.length) runs.push({ text: text.slice(from) })
  return runs
}

/** Whether it stands in a path, an anchor, a mention, a file name or an address. */
const partOfPath = (text: string, start: number, end: number): boolean =>
  /[/#@.:\\]/.test(text.charAt(start - 1)) || /^(?:[/\\]|\.[\p{L}\p{N}])/u.test(text.slice(end, end + 3))

const names = (context: string, title = ''): boolean => title.trim().length >= 3 && hasWords(context, title)

/** What stays as it is written. */
const SKIP: ReadonlySet<string> = new Set(['link', 'linkReference', 'code', 'html', 'definition'])

/** What a reader takes in at once, so that a title in it names the card. */
const BLOCKS: ReadonlySet<string> = new Set(['paragraph', 'heading', 'listItem', 'tableCell'])

/** Puts card links into a Markdown tree. What has none in it stays the same object. */
export const cardLinkTree = (index: CardIndex, titleOf: TitleOf): ((tree: Root) => Root) => {
  const walk = <Node extends Nodes>(node: Node, context: string): Node => {
    if (SKIP.has(node.type) || !hasChildren(node)) return node
    const around = BLOCKS.has(node.type) ? plain(node) : context
    const children = node.children.flatMap(child => linked(child, around))
    const same =
      children.length === node.children.length && children.every((child, at) => child === node.children[at])
    return same ? node : withChildren(node, children)
  }
  const linked = (node: RootContent, context: string): readonly RootContent[] => {
    if (node.type === 'text') {
      const runs = splitCardIds(node.value, index, titleOf, context)
      return runs.some(run => 'cardId' in run) ? runs.map(nodeOf) : [node]
    }
    const cardId = node.type === 'inlineCode' ? index.get(node.value.trim()) : undefined
    return [cardId === undefined ? walk(node, context) : link(cardId, names(context, titleOf(cardId)))]
  }
  return tree => (index.size ? walk(tree, '') : tree)
}

const hasChildren = (node: Nodes): node is Nodes & Parent => 'children' in node

const withChildren = <Node extends Parent>(node: Node, children: Parent['children']): Node => {
  const copy = { ...node }
  const parent: Parent = copy
  parent.children = children
  return copy
}

const nodeOf = (run: Run): PhrasingContent =>
  'cardId' in run ? link(run.cardId, run.compact) : { type: 'text', value: run.text }

const link = (cardId: string, compact: boolean): CardLinkNode => ({ type: 'cardLink', cardId, compact })

/** All the text in a node. */
export const plain = (node: Nodes): string => {
  if ('value' in node) return node.value
  return 'children' in node ? node.children.map(plain).join('') : ''
}
