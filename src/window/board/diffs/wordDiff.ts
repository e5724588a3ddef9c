/** What changed between two Markdown texts, word by word. */
import type { ChangeKind } from '../../../shared/basics/align'
import { align, MAX_ALIGNED } from '../../../shared/basics/align'

/** A word or the white space between two, in one style. */
export type Token = { readonly text: string; readonly bold?: true; readonly code?: true }

/** Tokens in a row that stayed, went or came. */
export type DiffPart = { readonly kind: ChangeKind; readonly toks: readonly Token[]; readonly text: string }

export const tokenize = (md: string): readonly Token[] => {
  const toks: Token[] = []
  let [bold, code] = [false, false]
  const add = (text: string): void => {
    for (const run of text.match(/\s+|\S+/g) ?? []) {
      toks.push({ text: run, ...(bold && { bold }), ...(code && { code }) })
    }
  }
  for (const stretch of md.split('`')) {
    for (const [at, text] of (code ? [stretch] : stretch.split('**')).entries()) {
      if (at > 0) bold = !bold
      add(text)
    }
    code = !code
  }
  return toks
}

export const diffToks = (x: readonly Token[], y: readonly Token[]): readonly DiffPart[] => {
  if (x.length > MAX_ALIGNED || y.length > MAX_ALIGNED) {
    return [partOf('del', x), partOf('add', y)].filter(({ toks }) => toks.length)
  }
  const runs: Run[] = []
  for (const { kind, thing } of align(x, y, styledText, 'del')) extend(runs, kind, [thing])
  return tidy(runs).map(({ kind, toks }) => partOf(kind, toks))
}

export const wordDiff = (a: string, b: string): readonly DiffPart[] => diffToks(tokenize(a), tokenize(b))

/** How much of two texts' words changed, from 0 to 1. */
export const changeShare = (a: string, b: string): number => {
  let [changed, all] = [0, 0]
  for (const { kind, toks } of wordDiff(a, b)) {
    const { length } = wordsIn(toks)
    if (kind !== 'same') changed += length
    all += kind === 'same' ? 2 * length : length
  }
  return all && changed / all
}

export const plainText = (toks: readonly Token[]): string => toks.map(({ text }) => text).join('')

export const isWord = ({ text }: Token): boolean => text.trim() !== ''

export const wordsIn = (toks: readonly Token[]): readonly string[] =>
  toks.filter(isWord).map(({ text }) => text)

type Run = { readonly kind: ChangeKind; readonly toks: Token[] }

const partOf = (kind: ChangeKind, toks: readonly Token[]): DiffPart => ({ kind, toks, text: plainText(toks) })

const styledText = ({ text, bold, code }: Token): string => `${bold ? 'b' : '-'}${code ? 'c' : '-'}${text}`

const extend = (runs: Run[], kind: ChangeKind, toks: readonly Token[]): void => {
  const last = runs.at(-1)
  if (last?.kind === kind) last.toks.push(...toks)
  else runs.push({ kind, toks: [...toks] })
}

/** A space between a replacement and the next change goes to both sides, so that the changes read as one. */
const tidy = (runs: readonly Run[]): readonly Run[] => {
  const tidied: Run[] = []
  for (const [at, { kind, toks }] of runs.entries()) {
    const isGap = kind === 'same' && at + 1 < runs.length && !toks.some(isWord)
    // Neighbours differ in kind, so two changes at the end are a removal and an addition.
    const changes = tidied.slice(-2).filter(run => run.kind !== 'same')
    if (isGap && changes.length === 2) for (const change of changes) change.toks.push(...toks)
    else extend(tidied, kind, toks)
  }
  return tidied
}
