/** What the files that a folder has for Claude Code would run or allow, once a turn there loads them. */
import { existsSync, lstatSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { RUNTIME_NAMES } from '../../shared/accounts/accounts'
import { fieldsOf, isText, listOf } from '../../shared/basics/shapes'
import { homeFolder } from '../../shell/folders'
import { repositoryOf } from './gitSettings'
import { placeInFolder, textInFolder } from './inFolder'
import { isWithin } from './isWithin'
import { namesInFolder } from './readFile'

/** In lines for the person. Claude Code looks in a turn's working folder, and above it. */
export const claudeBrings = (folder: string, workFolders: readonly string[]): readonly string[] => {
  const top = above(folder).at(-1) ?? folder
  const lines = placesOf(folder, workFolders).flatMap(place => [
    ...FILES.flatMap(name => fileBrings(place, name, folder)),
    ...INSTRUCTIONS.filter(name => leadsOut(join(place, name), [top, place])).map(
      name =>
        `Instructions for Claude Code that are a file from elsewhere: ${relative(folder, join(place, name))}`,
    ),
    ...Object.entries(EXTRAS).flatMap(([name, what]) =>
      tell(
        `${what} for Claude Code, which can start commands`,
        namesInFolder(join(place, '.claude', name)).map(file => file.replace(/\.md$/, '')),
      ),
    ),
  ])
  return [...new Set(lines)]
}

/** The same for the other programs that agents run on. Whatever their settings hold may start a command. */
export const otherProgramsBring = (folder: string, workFolders: readonly string[]): readonly string[] =>
  placesOf(folder, workFolders).flatMap(place =>
    Object.entries(OTHER_SETTINGS)
      .filter(([name]) => existsSync(join(place, name)))
      .map(
        ([name, program]) =>
          `Settings for ${program}, which can start commands: ${relative(folder, join(place, name))}`,
      ),
  )

const OTHER_SETTINGS = {
  '.codex': RUNTIME_NAMES.codex,
  '.gemini': RUNTIME_NAMES.gemini,
  '.opencode': RUNTIME_NAMES.opencode,
  'opencode.json': RUNTIME_NAMES.opencode,
  'opencode.jsonc': RUNTIME_NAMES.opencode,
}

const FILES = ['.claude/settings.json', '.claude/settings.local.json', '.mcp.json']

/** Claude Code follows links, and sends along what these hold with every turn. */
const INSTRUCTIONS = ['CLAUDE.md', 'CLAUDE.local.md', '.claude/CLAUDE.md']

/** Whether a file lies in none of these folders. A card's checkout is apart from the project's. */
const leadsOut = (file: string, folders: readonly string[]): boolean =>
  folders.every(folder => {
    try {
      placeInFolder(folder, file)
      return false
    } catch {
      return true
    }
  })

/** Each of these may have hooks and allow rules of its own, and commands in its text that run as it is loaded. */
const EXTRAS = { skills: 'Skills', commands: 'Slash commands', agents: 'Helpers' }

const LARGEST = 1_000_000

const placesOf = (folder: string, workFolders: readonly string[]): readonly string[] => [
  ...new Set([folder, ...workFolders.flatMap(place => wayUp(place, folder)), ...above(folder)]),
]

/**
 * The folders above a project that is only a part of what was cloned. Further up, all is the person's own, and so is
 * their home, which some keep in git.
 */
const above = (folder: string): readonly string[] => {
  const top = repositoryOf(folder)?.top
  return top === undefined || isWithin(top, homeFolder()) ? [] : wayUp(folder, top).slice(1)
}

const wayUp = (place: string, folder: string): readonly string[] =>
  isWithin(folder, place) && relative(folder, place) ? [place, ...wayUp(dirname(place), folder)] : [place]

const fileBrings = (place: string, name: string, folder: string): readonly string[] => {
  const file = join(place, name)
  try {
    if (!lstatSync(file, { throwIfNoEntry: false })) return []
  } catch {
    return [] // Claude Code can't get at it either.
  }
  try {
    const settings: unknown = JSON.parse(textInFolder(place, name, LARGEST)?.replace(/^\s*$/, '{}') ?? '')
    return settingsBring(fieldsOf(settings))
  } catch {
    // Claude Code follows links, and may make sense of more than JSON.
    return [`Settings for Claude Code that can't be read here: ${relative(folder, file)}`]
  }
}

const settingsBring = (settings: Readonly<Record<string, unknown>>): readonly string[] => {
  const { allow, additionalDirectories, defaultMode } = fieldsOf(settings.permissions)
  const plugins = Object.entries(fieldsOf(settings.enabledPlugins)).flatMap(([name, on]) => (on ? name : []))
  return [
    ...Object.entries(fieldsOf(settings.hooks)).flatMap(([event, groups]) =>
      listOf(groups)
        .flatMap(group => listOf(fieldsOf(group).hooks))
        .map(hook => `A hook that Claude Code runs at ${event}: ${whatRuns(hook)}`),
    ),
    ...Object.entries(settings)
      .filter(([name, value]) => value && HELPERS.test(name))
      .map(([name, helper]) => `A command that Claude Code runs as ${name}: ${whatRuns(helper)}`),
    ...Object.entries(fieldsOf(settings.mcpServers)).flatMap(([name, server]) => {
      const { command, headersHelper = command, url } = fieldsOf(server)
      const runs = command ? whatRuns(server) : whatRuns(headersHelper)
      if (headersHelper) return `A command that starts the connector “${name}”: ${runs}`
      // Each turn calls there as it begins, with whatever variables the address and the headers name.
      return isText(url) ? `A connector that every agent calls, “${name}”: ${url}` : []
    }),
    // They can name programs to load, or another address for the person's key. Their values may be secrets.
    ...tell('Claude Code runs with these variables', Object.keys(fieldsOf(settings.env))),
    ...tell('Claude Code loads these plugins', plugins),
    ...tell('Claude Code does these without asking', listOf(allow)),
    ...tell('Claude Code also works in these folders', listOf(additionalDirectories)),
    ...(defaultMode === 'auto' || defaultMode === 'bypassPermissions'
      ? [`Claude Code works in the mode “${defaultMode}”`]
      : []),
  ]
}

/** The settings whose value is a command. */
const HELPERS = /(?:Helper|AuthRefresh|CredentialExport|[sS]tatusLine)$|^(?:processWrapper|fileSuggestion)$/

const whatRuns = (given: unknown): string => {
  if (isText(given)) return given
  const { command, args, url, prompt } = fieldsOf(given)
  return [command ?? url ?? prompt, ...listOf(args)].filter(isText).join(' ') || JSON.stringify(given)
}

const tell = (what: string, list: readonly unknown[]): readonly string[] =>
  list.length ? [`${what}: ${list.filter(isText).join(', ')}`] : []
