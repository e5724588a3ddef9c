/**
 * What Claude Code finds by a project's place: the folder with its conversations and with what agents noted to remember,
 * and the instructions above it. Both may be another project's.
 */
import { existsSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import { homeFolder } from '../../shell/folders'
import { repositoryOf } from './gitSettings'
import { isWithin, realPath } from './isWithin'

/** What holds a folder for each project, from the home folder. */
export const claudeProjects = (): string => `${process.env.CLAUDE_CONFIG_DIR || '.claude'}/projects`

/**
 * Whether Claude Code names a project's folder so, or the app does for its memory. Claude Code keeps only plain letters and
 * digits, cuts a long name, and adds a sign of its own.
 */
export const isNameOf = (folder: string, name: string): boolean => {
  const whole = nameOf(folder)
  const isUsual = whole.length > LONGEST_NAME ? name.startsWith(whole.slice(0, LONGEST_NAME)) : name === whole
  const [, projectId] = /-([\da-f]{8})$/.exec(name) ?? []
  return isUsual || (projectId !== undefined && apartName(folder, projectId) === name)
}

const nameOf = (folder: string): string => folder.replaceAll(/[^a-zA-Z\d]/g, '-')
const LONGEST_NAME = 200

/** The name that no other project has, not even one that was in the same folder. */
const apartName = (folder: string, projectId: string): string =>
  `${nameOf(folder).slice(0, LONGEST_NAME - 20)}-${projectId}`

type Place = { readonly folder: string; readonly projectId: string }

/**
 * Where a project's agents keep their memory apart, because Claude Code would have it lie with another project's:
 * "Kunden/Müller" and "Kunden/Möller" have one name there, the folders of a repository have the memory of its top, and
 * drives may come one after another in one place. Nothing where it is the project's own. Once it lies apart it stays there,
 * whatever becomes of the others.
 */
export const memoryApart = (
  { folder, projectId }: Place,
  others: () => readonly string[],
): string | undefined => {
  const apart = resolve(homeFolder(), claudeProjects(), apartName(folder, projectId), 'memory')
  const name = memoryName(folder)
  const isOwn = hasName(folder, name)
  const isShared = () =>
    others().some(other => memoryName(other) === name && (!isOwn || hasName(other, name)))
  return existsSync(apart) || isShared() ? apart : undefined
}

const hasName = (folder: string, name: string): boolean => nameOf(realPath(folder) ?? folder) === name

/** Further checkouts of a repository have the memory of the first. */
const memoryName = (folder: string): string => {
  const place = realPath(folder) ?? folder
  const { top = place, places = [] } = repositoryOf(place) ?? {}
  const shared = places.at(-1)
  return nameOf(shared && basename(shared) === '.git' ? dirname(shared) : top)
}

/**
 * The instructions that Claude Code would take over from another project around this one. Within one repository they are
 * meant for all that lies below.
 */
export const othersInstructions = (folder: string, others: readonly string[]): readonly string[] => {
  const place = realPath(folder) ?? folder
  return others
    .map(other => realPath(other) ?? other)
    .filter(other => other !== place && isWithin(other, place) && !areOneRepository(other, place))
    .flatMap(other => upTo(other, dirname(place)))
    .flatMap(above =>
      ['CLAUDE.md', 'CLAUDE.local.md', '.claude/**'].map(name => `${plainPattern(above)}/${name}`),
    )
}

/** A submodule's history lies with that of the repository around it, and counts as a part of it. */
const areOneRepository = (around: string, within: string): boolean => {
  const [outer, inner] = [around, within].map(folder => repositoryOf(folder))
  if (!outer || !inner) return false
  return (
    outer.top === inner.top || inner.places.some(place => outer.places.some(each => isWithin(each, place)))
  )
}

/** A folder and those above it, up to the top. */
const upTo = (top: string, folder: string): readonly string[] =>
  folder === top ? [top] : [folder, ...upTo(top, dirname(folder))]

/** A folder's name may have signs that mean something in a pattern. */
const plainPattern = (folder: string): string =>
  folder.replaceAll('\\', '/').replaceAll(/[()[\]{}!*?+@]/g, '?')
