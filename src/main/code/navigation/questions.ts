/** The three things that agents ask about code, and the words of the answers. */
import { plural } from '../../../shared/basics/words'
import { locate, noSuchFile, projectFile } from './locate'
import type { Service } from './service'
import { statementAt, wordsOf } from './sourceLines'
import { byLine, documentSymbols, kindOf, type Place, symbolsAt } from './symbols'

export const MAX_REFS = 50
const MAX_DEF_LINES = 40
const CONTEXT = 2
const MOST_DEFINITIONS = 3
const MOST_OUTLINE_ROWS = 300

export const findDefinition = async (service: Service, target: string): Promise<string> => {
  const place = await locate(service, target)
  if (typeof place === 'string') return place
  // A name that locate resolved is already its own definition, so the server is asked only about a
  // position such as `a.ts:12:5`.
  const found = place.declared ? [place] : await service.client.definition(place.path, place.line, place.col)
  if (!found.length) return `No definition found in the project for ${target}.`
  const shown = await Promise.all(found.slice(0, MOST_DEFINITIONS).map(each => showDefinition(service, each)))
  return shown.join('\n\n')
}

export const findReferences = async (service: Service, target: string): Promise<string> => {
  const place = await locate(service, target)
  if (typeof place === 'string') return place
  // For a target given by name, locate has already opened the files that hold it. A position opens
  // just its own file, so the word there is looked up and its holders are opened before the server
  // is asked, or references in projects not yet loaded would be missed. The file itself is passed
  // along to be kept open.
  const name = !place.declared && wordAt(await service.linesOf(place.path), place)
  if (name) await service.openHolders(name, place.path)
  const found = await service.client.references(place.path, place.line, place.col)
  if (!found.length) return `No references found for ${target}.`

  const listed = found.slice(0, MAX_REFS)
  const lines = new Map<string, readonly string[]>()
  for (const { path } of listed) if (!lines.has(path)) lines.set(path, await service.linesOf(path))
  // An unopened file that still appears in the answer was evidently searched, so it doesn't count
  // as unsure. This looks at all that was found, not just the listed part: with 60 unopened files,
  // 15 of them in the answer, 45 are reported.
  const answered = new Set(found.map(({ path }) => path))
  const unsure = service.unopened.filter(path => !answered.has(path)).length
  return [
    `${plural(found.length, 'reference')} to ${target} (the definition included):`,
    ...listed.map(({ path, line }) => `${path}:${line}: ${lines.get(path)?.[line - 1]?.trim() ?? ''}`),
    ...(found.length > MAX_REFS
      ? [`… and ${found.length - MAX_REFS} more (showing the first ${MAX_REFS}).`]
      : []),
    ...(unsure
      ? [
          `This may not be all: too many files hold the name, and ${unsure} of them may not have been searched. Search with grep to be sure.`,
        ]
      : []),
  ].join('\n')
}

/**
 * Variables and constants are here because an object's methods are their children. Functions are
 * not, so what they declare inside stays out of the outline.
 */
const HAS_MEMBERS = new Set(['class', 'interface', 'variable', 'constant'])
const MEMBERS = new Set(['method', 'property', 'field', 'constructor', 'function'])

export const symbolOutline = async (service: Service, file: string): Promise<string> => {
  const path = projectFile(service, file)
  if (!path) return noSuchFile(file)
  const symbols = await documentSymbols(service, path)
  const lines = await service.linesOf(path)
  const rows = byLine(symbols).flatMap(symbol => {
    const { name, range, selectionRange, children = [] } = symbol
    // A name in an import list of several lines starts on its own line, so the test goes by the
    // line that opens the list.
    if (onlyImports(lines, range.start.line + 1)) return []
    const exported = /^\s*export\b/.test(lines[range.start.line] ?? '') ? 'export ' : ''
    const members = HAS_MEMBERS.has(kindOf(symbol))
      ? children.filter(child => MEMBERS.has(kindOf(child)))
      : []
    return [
      `${selectionRange.start.line + 1}: ${exported}${kindOf(symbol)} ${name}`,
      ...byLine(members).map(
        child => `  ${child.selectionRange.start.line + 1}: ${kindOf(child)} ${child.name}`,
      ),
    ]
  })
  // The limit counts the rows of members too, not only top-level symbols.
  return rows.length
    ? [path, ...rows.slice(0, MOST_OUTLINE_ROWS)].join('\n')
    : `${path} has no top-level symbols.`
}

const showDefinition = async (service: Service, place: Place): Promise<string> => {
  const { path, line } = place
  // Without them the one line is shown.
  const symbols = await documentSymbols(service, path).catch(() => [])
  // The innermost symbol is the one to show. Without one, the range shrinks to the line of the
  // place.
  const range = symbolsAt(symbols, place).at(-1)?.range
  const [first, last] = range ? [range.start.line + 1, range.end.line + 1] : [line, line]
  const more = last - first + 1 - MAX_DEF_LINES
  const from = Math.max(1, first - CONTEXT)
  const rows = (await service.linesOf(path))
    .slice(from - 1, more > 0 ? last - more : last + CONTEXT)
    .map((text, at) => `${String(from + at).padStart(5)}  ${text}`)
  return [`${path}:${line}`, ...rows, ...(more > 0 ? [`  … ${more} more lines (to line ${last})`] : [])].join(
    '\n',
  )
}

const onlyImports = (lines: readonly string[], line: number): boolean =>
  /^\s*import\b/.test(statementAt(lines, line))

/**
 * Columns count from 1 and indexes from 0. The column just after a word still belongs to it: `foo`
 * at index 4 answers to columns 5 to 8.
 */
const wordAt = (lines: readonly string[], { line, col }: Place): string | undefined =>
  wordsOf(lines[line - 1]).find(({ 0: word, index }) => index < col && col <= index + word.length + 1)?.[0]
