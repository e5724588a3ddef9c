/** The inside of a paragraph: the editor marks runs of text, Markdown has signs around them that nest. */
import type { PhrasingContent } from 'mdast'
import { sameValue } from '../../../shared/basics/sameValue'
import { isRecord, isText } from '../../../shared/basics/shapes'
import type { EditorNode, Mark } from './editorNodes'

/** A small heading and a cell of a table stand on one line. */
type Within = 'paragraph' | 'heading' | 'cell'

type Run = { readonly node: PhrasingContent; readonly marks: readonly Mark[] }

export const inlineTree = (content: readonly EditorNode[], within: Within): PhrasingContent[] => {
  const runs = content.flatMap(node => runsOf(node, within))
  return nested(withoutOuterBlanks(withSharedMarks(runs)))
}

/** Blanks at the ends of a text become runs of their own. */
const runsOf = ({ type, text = '', marks = [], attrs = {} }: EditorNode, within: Within): readonly Run[] => {
  switch (type) {
    case 'softBreak':
      return [{ node: { type: 'text', value: within === 'paragraph' ? '\n' : ' ' }, marks: [] }]
    case 'hardBreak': {
      const tag = isText(attrs.tag) ? attrs.tag : within === 'cell' && '<br>'
      return [{ node: tag ? { type: 'source', value: tag } : { type: 'break' }, marks: [] }]
    }
    case 'image': {
      const [url = '', alt = null, title = null] = [attrs.src, attrs.alt, attrs.title].map(value =>
        isText(value) ? value : undefined,
      )
      const link = isRecord(attrs.link) ? [{ type: 'link', attrs: attrs.link }] : []
      return [{ node: { type: 'image', url, alt, title }, marks: link }]
    }
    default: {
      const around = marks.filter(mark => mark.type !== 'code' && mark.type !== 'source')
      if (marks.some(mark => mark.type === 'source'))
        return [{ node: { type: 'source', value: text }, marks: around }]
      if (around.length < marks.length) return [{ node: { type: 'inlineCode', value: text }, marks: around }]
      return text
        .split(/^(\s+)|(\s+)$/)
        .flatMap(value => (value ? [{ node: { type: 'text', value }, marks }] : []))
    }
  }
}

/** Breaks and pictures carry no marks in the editor. They belong to what stands around them. */
const withSharedMarks = (runs: readonly Run[]): readonly Run[] =>
  runs.map((run, at) => {
    if (!isLeaf(run)) return run
    const [before, after] = [-1, 1].map(step => {
      let place = at + step
      for (let other = runs[place]; other && isLeaf(other); other = runs[place]) place += step
      return runs[place]
    })
    const shared = before?.marks.filter(mark => after && has(after, mark) && !has(run, mark)) ?? []
    return { ...run, marks: [...shared, ...run.marks] }
  })

const isLeaf = ({ node }: Run): boolean =>
  node.type === 'break' || node.type === 'image' || (node.type === 'text' && node.value === '\n')

const has = ({ marks }: Run, mark: Mark): boolean => marks.some(other => sameValue(other, mark))

/** A blank at the ends of a line would be written as a number, and a break at the very end breaks nothing. */
const withoutOuterBlanks = (runs: readonly Run[]): readonly Run[] =>
  bothWays(runs, (run, before, fromEnd) => {
    const isEdge = !before || endsLine(before)
    if (isEdge && run.node.type === 'text' && /^[ \t\n]+$/.test(run.node.value)) return undefined
    return fromEnd && !before && run.node.type === 'break' ? undefined : run
  })

const isBlank = ({ node }: Run): boolean =>
  node.type === 'break' || (node.type === 'text' && !node.value.trim())

const endsLine = ({ node }: Run): boolean =>
  node.type === 'break' || (node.type === 'text' && node.value === '\n')

/** Changes or drops each run by the one that stands before it, and then the same from the end. */
const bothWays = (
  runs: readonly Run[],
  change: (run: Run, before: Run | undefined, fromEnd: boolean) => Run | undefined,
): readonly Run[] => {
  const once = (from: readonly Run[], fromEnd: boolean): Run[] => {
    const changed: Run[] = []
    for (const run of from) {
      const next = change(run, changed.at(-1), fromEnd)
      if (next) changed.push(next)
    }
    return changed.toReversed()
  }
  return once(once(runs, false), true)
}

/** The mark that reaches furthest stands outside. No blank may stand beside its signs, on their inner side. */
const nested = (runs: readonly Run[]): PhrasingContent[] => {
  const nodes: PhrasingContent[] = []
  for (let at = 0, run = runs[0]; run; run = runs[at]) {
    const { node, marks } = run
    const ends = isBlank(run) ? [] : marks.map(mark => endOf(runs, at, mark))
    const end = Math.max(...ends)
    const outer = marks[ends.indexOf(end)]
    if (outer) {
      const inside = runs.slice(at, end).map(other => ({
        node: other.node,
        marks: other.marks.filter(mark => !sameValue(mark, outer)),
      }))
      nodes.push(markNode(outer, nested(inside)))
      at = end
      continue
    }
    const last = nodes.at(-1)
    if (node.type === 'text' && last?.type === 'text') last.value += node.value
    else nodes.push({ ...node })
    at += 1
  }
  return nodes
}

const endOf = (runs: readonly Run[], start: number, mark: Mark): number => {
  let end = start + 1
  for (let at = end, run = runs[at]; run && has(run, mark); run = runs[at]) {
    at += 1
    if (!isBlank(run)) end = at
  }
  return end
}

const markNode = ({ type, attrs = {} }: Mark, children: PhrasingContent[]): PhrasingContent => {
  switch (type) {
    case 'bold':
      return { type: 'strong', children }
    case 'italic':
      return { type: 'emphasis', children }
    case 'strike':
      return { type: 'delete', children }
    default:
      return {
        type: 'link',
        url: isText(attrs.href) ? attrs.href : '',
        title: isText(attrs.title) ? attrs.title : null,
        children,
      }
  }
}
