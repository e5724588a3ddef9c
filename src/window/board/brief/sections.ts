/** The three sections of a structured brief: as one text while they are edited, and as Markdown for a model. */
import { parsedJson } from '../../../shared/basics/parsedJson'
import { isRecord, isText } from '../../../shared/basics/shapes'
import type { Sections } from '../touches'

export const SECTION_HEADS = [
  ['problem', 'Problem'],
  ['solution', 'Solution'],
  ['doneWhen', 'Done when'],
] as const satisfies readonly (readonly [keyof Sections, string])[]

export const packSections = ({ problem = '', solution = '', doneWhen = '' }: Partial<Sections>): string =>
  JSON.stringify({ problem, solution, doneWhen })

/** A text that wasn't packed is the problem. */
export const unpackSections = (text: string): Sections => {
  const packed = parsedJson(text)
  if (!isRecord(packed)) return { problem: text, solution: '', doneWhen: '' }
  const section = (key: keyof Sections): string => (isText(packed[key]) ? packed[key] : '')
  return { problem: section('problem'), solution: section('solution'), doneWhen: section('doneWhen') }
}

/** Whether a text is sections that were packed. */
export const isPacked = (text: string): boolean => packSections(unpackSections(text)) === text

export const sectionsToMarkdown = (sections: Sections): string =>
  SECTION_HEADS.map(([key, heading]) => `## ${heading}\n${sections[key].trim()}`).join('\n\n')

/** Nothing unless all three headings are there. */
export const sectionsFromMarkdown = (markdown: string): Sections | undefined => {
  const bodies = new Map(
    markdown
      .split(/^##\s+/m)
      .slice(1)
      .map(piece => {
        const [heading = '', ...body] = piece.split('\n')
        return [heading.trim().toLowerCase(), body.join('\n').trim()]
      }),
  )
  const [problem, solution, doneWhen] = SECTION_HEADS.map(([, heading]) => bodies.get(heading.toLowerCase()))
  if (problem === undefined || solution === undefined || doneWhen === undefined) return undefined
  return { problem, solution, doneWhen }
}
