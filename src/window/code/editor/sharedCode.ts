import type { editor } from 'monaco-editor'

type Lines = Pick<editor.ITextModel, 'getLineContent' | 'getLanguageId'>

/** The selected lines of a file as Markdown: a link to them, and the lines themselves. */
export const sharedCode = (path: string, model: Lines, selection: Bounds): string => {
  const { startLineNumber: start, startColumn, endLineNumber, endColumn } = selection
  const isEmpty = start === endLineNumber && startColumn === endColumn
  const end = !isEmpty && endColumn === 1 && endLineNumber > start ? endLineNumber - 1 : endLineNumber
  const code = Array.from({ length: end - start + 1 }, (_, at) => model.getLineContent(start + at)).join('\n')
  const lines = end > start ? `${start}-${end}` : `${start}`
  const target = encodeURI(path).replace(/[()]/g, sign => (sign === '(' ? '%28' : '%29'))
  // Longer than any in the code, which would end the block.
  const fence = '`'.repeat(
    Math.max(3, ...Array.from(code.matchAll(/^\s*(`{3,})/gm), ([, { length } = '']) => length + 1)),
  )
  return `[${path}:${lines}](${target}:${start})\n${fence}${model.getLanguageId()}\n${code}\n${fence}\n`
}

type Bounds = {
  readonly startLineNumber: number
  readonly startColumn: number
  readonly endLineNumber: number
  readonly endColumn: number
}
