/** Finds the place that an agent means by a name or a position. Where there is none, a sentence says so. */
import { statSync } from 'node:fs'
import type { CodeLocation } from '../../../shared/channels/editor'
import { placeInFolder } from '../../files/inFolder'
import { pathWithin } from '../../files/isWithin'
import { isInSkippedFolder } from './projectScripts'
import { searchSymbols } from './searchSymbols'
import type { Service } from './service'
import { statementAt, wordsOf } from './sourceLines'
import { documentSymbols, type Place, symbolsAt } from './symbols'

/** `declared`: it was found by its name, and so is the definition. */
type Located = Place & { readonly declared: boolean }

export const locate = (service: Service, target: string): Promise<Located | string> => {
  const [, file, line, col] = /^(.+?):(\d+)(?::(\d+))?$/.exec(target) ?? []
  return file ? atPosition(service, file, Number(line), Number(col)) : byName(service, target)
}

/** The path from the root of a regular file that really lies there. */
export const projectFile = ({ root }: Service, file: string): string | undefined => {
  try {
    const place = placeInFolder(root, file)
    return statSync(place).isFile() ? pathWithin(root, place) : undefined
  } catch {
    return undefined // Missing, or outside.
  }
}

export const noSuchFile = (file: string): string => `${file} isn't a file in this project.`

const atPosition = async (
  service: Service,
  file: string,
  line: number,
  col: number,
): Promise<Located | string> => {
  const path = projectFile(service, file)
  if (!path) return noSuchFile(file)
  await service.open(path)
  const firstLetter = ((await service.linesOf(path))[line - 1] ?? '').search(/[\p{L}_$]/u)
  return { path, line: Math.max(line, 1), col: col || firstLetter + 1 || 1, declared: false }
}

type Match = CodeLocation & { readonly name: string; readonly container: string | undefined }

const MOST_CLOSE_MATCHES = 8

const byName = async (service: Service, target: string): Promise<Located | string> => {
  const [name = '', container] = target.split('.').toReversed()
  const matches = name ? await search(service, name) : []
  const named = matches.filter(match => match.name === name)
  for (const match of await declarationsFirst(service, named)) {
    if (container && container !== (match.container || (await containerOf(service, match)))) continue
    await service.open(match.path)
    return { ...nameIn(match, await service.linesOf(match.path)), declared: true }
  }
  const close = [...new Set(matches.map(match => match.name))].slice(0, MOST_CLOSE_MATCHES)
  return `No symbol named ${target} in this project.${close.length ? ` Close matches: ${close.join(', ')}.` : ''}`
}

const search = async (service: Service, name: string): Promise<readonly Match[]> => {
  await service.openHolders(name)
  const { client } = service
  // Without a single script there is no project to search, and one of the servers fails at that.
  if (!client.documents.size) return []
  return (await searchSymbols(client, name)).flatMap(({ name, containerName, location }) => {
    const place = client.locationOf(location.uri, location.range)
    return place && !isInSkippedFolder(place.path) ? { ...place, name, container: containerName } : []
  })
}

/** What is exported, then other declarations, then those in copies, and last the lines that only pass a name on. */
const declarationsFirst = async (service: Service, matches: readonly Match[]): Promise<readonly Match[]> => {
  const ranked = await Promise.all(
    matches.map(async match => {
      const statement = statementAt(await service.linesOf(match.path), match.line)
      const passesOn = /^\s*(?:import\b|export (?:type )?[{*])/.test(statement)
      const rank = (service.mayBeCopy(match.path) ? 2 : 0) + Number(!/^\s*export\b/.test(statement))
      return { match, rank: passesOn ? 4 : rank }
    }),
  )
  return ranked.toSorted((one, other) => one.rank - other.rank).map(({ match }) => match)
}

/** One server never names a container, the other not for an object's methods. */
const containerOf = async (service: Service, match: Match): Promise<string | undefined> => {
  const around = symbolsAt(await documentSymbols(service, match.path), match).map(({ name }) => name)
  return around.at(around.at(-1) === match.name ? -2 : -1)
}

/** One server gives the whole declaration, which may begin with a keyword or a comment. */
const nameIn = ({ path, line, col, endLine, name }: Match, lines: readonly string[]): Place => {
  for (let at = line; at <= endLine; at++) {
    const word = wordsOf(lines[at - 1]).find(
      ({ 0: text, index }) => text === name && (at > line || index >= col - 1),
    )
    if (word) return { path, line: at, col: word.index + 1 }
  }
  return { path, line, col }
}
