/** A project's handoffs: a Markdown file each in the data folder, whose name is the id. They travel by git. */
import { basename, join } from 'node:path'
import type { Handoff } from '../../../shared/agents/handoffs'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { changeFrontmatter, parseFrontmatter } from '../frontmatter'
import { ANY_TEXT, textInFolder, writeInFolder } from '../inFolder'
import { isInPlace } from '../projectPlace'
import { namesInFolder } from '../readFile'

/** From the project's folder, with forward slashes. */
export const handoffPath = (id: string): string => `${DATA_FOLDER}/handoffs/${id}.md`

/** Newest first. A file that can't be read, such as one in a merge conflict, is left out and left alone. */
export const readHandoffs = (folder: string): readonly Handoff[] =>
  idsIn(folder)
    .flatMap(id => readHandoff(folder, id) ?? [])
    .toSorted((a, b) => b.createdAt - a.createdAt)

export const readHandoff = (folder: string, id: string): Handoff | undefined => {
  try {
    const { values, text, body } = parseFrontmatter(fileText(folder, id))
    const agentId = text('agentId')
    if (!agentId) return undefined
    return {
      id,
      agentId,
      agentName: text('agentName') ?? agentId,
      from: text('from') ?? '',
      to: text('to') ?? '',
      title: text('title') ?? '',
      brief: body.trim(),
      branch: text('branch') || undefined,
      cardId: text('cardId'),
      status: text('status') === 'open' ? 'open' : 'picked-up',
      pickedUpBy: text('pickedUpBy'),
      createdAt: Number(values.createdAt) || 0,
    }
  } catch (error) {
    console.error(`Couldn't read the handoff ${id}`, error)
    return undefined
  }
}

/** The keys of a file that is there keep their order. */
export const writeHandoff = (folder: string, handoff: Handoff): void => {
  // On a drive that was taken away, writing would make a new project folder with nothing else in it.
  if (!isInPlace(folder)) throw new Error(`There is no folder at ${folder}.`)
  const { id, agentId, agentName, from, to, title, branch, cardId, status, createdAt, pickedUpBy, brief } =
    handoff
  const keys = {
    id,
    agentId,
    agentName,
    from,
    to,
    title,
    branch,
    cardId,
    status,
    createdAt: createdAt || undefined,
    pickedUpBy,
  }
  writeInFolder(
    handoffsDir(folder),
    `${id}.md`,
    changeFrontmatter(fileText(folder, id), keys, `\n${brief}\n`),
  )
}

const handoffsDir = (folder: string): string => join(folder, DATA_FOLDER, 'handoffs')

const fileText = (folder: string, id: string): string =>
  textInFolder(handoffsDir(folder), `${id}.md`, ANY_TEXT) ?? ''

const idsIn = (folder: string): readonly string[] =>
  namesInFolder(handoffsDir(folder)).flatMap(name => (name.endsWith('.md') ? basename(name, '.md') : []))
