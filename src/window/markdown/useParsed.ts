/** A text's blocks for drawing: at once where that is sure to be quick, else a moment later, or never. */
import { useEffect, useMemo, useState } from 'react'
import type { Parsed } from './parse'
import { parseApart, parseMarkdown, parseMore } from './parse'

type Answer = { readonly text: string; readonly parsed: Parsed | undefined }

/** What was last drawn of a text that grew. It stands in for the finished text until that is parsed. */
let lastGrown: Parsed | undefined

export const useFinishedText = (text: string): Parsed | undefined => {
  const atOnce = useMemo(() => parseMarkdown(text), [text])
  const meanwhile = useMemo(
    () => (lastGrown && text.startsWith(lastGrown.text) ? lastGrown : undefined),
    [text],
  )
  const [late, setLate] = useState<Answer>()
  useEffect(() => (atOnce ? undefined : whenParsed(text, setLate)), [atOnce, text])
  return atOnce ?? (late?.text === text ? late.parsed : meanwhile)
}

type Growth = Answer & {
  /** The text that is being parsed apart. What there was before stays on screen meanwhile. */
  readonly awaits?: string
  /** This beginning was too hard, and so is all that grows from it. */
  readonly hard?: string
}

/** Parses only the end of the text again. */
export const useGrowingText = (text: string): Parsed | undefined => {
  const [growth, setGrowth] = useState(() => grown({ text: '', parsed: undefined }, text))
  if (growth.text !== text) setGrowth(grown(growth, text))
  const { awaits, parsed } = growth
  useEffect(() => {
    if (awaits === undefined) return undefined
    return whenParsed(awaits, answer => setGrowth(answer.parsed ? answer : { ...answer, hard: awaits }))
  }, [awaits])
  useEffect(() => {
    lastGrown = parsed
  }, [parsed])
  return parsed
}

const grown = (before: Growth, text: string): Growth => {
  const held = before.awaits ?? before.hard
  if (held !== undefined && text.startsWith(held)) return { ...before, text }
  const parsed = parseMore(before.parsed, text)
  if (parsed) return { text, parsed }
  return { text, parsed: text.startsWith(before.text) ? before.parsed : undefined, awaits: text }
}

/** Gives what calls the answer off. */
const whenParsed = (text: string, take: (answer: Answer) => void): (() => void) => {
  let wanted = true
  void parseApart(text).then(parsed => wanted && take({ text, parsed }))
  return () => {
    wanted = false
  }
}
