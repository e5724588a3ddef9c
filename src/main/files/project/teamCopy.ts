/**
 * A copy, outside the project's folder, of the files that make its team. A start may find none of them: git can hold them
 * in a stash or on another branch, and a cloud drive can be late.
 */
import { basename } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { isText } from '../../../shared/basics/shapes'
import { ANY_TEXT, textInFolder } from '../inFolder'
import { readIfThere } from '../readFile'
import { readJson, writeTextSoon } from '../store'

/** Texts by their paths from the project's folder. */
export type TeamCopy = ReadonlyMap<string, string>

export const SETTINGS = `${DATA_FOLDER}/settings.json`

/** Renews the copy, from the files of a team that is there. */
export const keepTeamCopy = (file: string, folder: string, agentPaths: readonly string[]): void => {
  const paths = [...agentPaths.map(path => `${DATA_FOLDER}/agents/${basename(path)}`), SETTINGS]
  const texts = paths.flatMap(path => {
    const text = textInFolder(folder, path, ANY_TEXT)
    return text === undefined ? [] : [[path, text] as const]
  })
  const copy = JSON.stringify(Object.fromEntries(texts))
  if (copy !== readIfThere(file)) void writeTextSoon(file, copy)
}

export const readTeamCopy = (file: string): TeamCopy => {
  const saved = Object.entries(readJson<Readonly<Record<string, unknown>>>(file, {}))
  return new Map(saved.flatMap(([path, text]) => (isText(text) ? [[path, text]] : [])))
}
