/** What Claude Code's own configuration brings to a project's agents, for the person to see. */
import { realpathSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isRecord } from '../../../shared/basics/shapes'
import { unique } from '../../../shared/basics/lists'
import type { ClaudeConfig, ClaudeSubagent } from '../../../shared/channels/branches'
import { homeFolder } from '../../../shell/folders'
import { connectedTools } from '../../files/connectedTools'
import { parseFrontmatter } from '../../files/frontmatter'
import { textInFolder } from '../../files/inFolder'
import { namesInFolder } from '../../files/readFile'

/** In bytes: more than anyone writes by hand. */
const LARGEST_FILE = 1_000_000

/** A folder of configuration, and how its files are read. */
type Source = { readonly dir: string; readonly read: (path: string) => string | undefined }

/** The person's own configuration counts where `userConfig` says so. */
export const claudeConfig = (folder: string, userConfig: boolean): ClaudeConfig => {
  const project: Source = {
    dir: join(folder, '.claude'),
    // Whoever made the folder chose where its links lead.
    read: path => textInFolder(folder, path, LARGEST_FILE),
  }
  const person: Source = {
    dir: process.env.CLAUDE_CONFIG_DIR || join(homeFolder(), '.claude'),
    read: readLinked,
  }
  const sources = userConfig ? [project, person] : [project]
  const instructions = [
    join(folder, 'CLAUDE.md'),
    join(project.dir, 'CLAUDE.md'),
    join(folder, 'CLAUDE.local.md'),
    ...(userConfig ? [join(person.dir, 'CLAUDE.md')] : []),
  ]
  return {
    claudeMd: instructions.filter(path => kindOf(path) === 'file'),
    agents: sources.flatMap(subagents),
    skills: unique(sources.flatMap(({ dir }) => foldersIn(join(dir, 'skills')))),
    commands: unique(
      sources.flatMap(({ dir }) => markdownIn(join(dir, 'commands')).map(path => `/${nameOf(path)}`)),
    ),
    mcpServers: connectedTools(folder).map(({ id }) => id),
    hooks: unique(sources.flatMap(hooks)),
    userConfig,
  }
}

/** People keep their own configuration elsewhere and link to it. */
const readLinked = (path: string): string | undefined => {
  try {
    const place = realpathSync(path)
    return textInFolder(dirname(place), place, LARGEST_FILE)
  } catch {
    return undefined // It is gone, or was never there.
  }
}

const subagents = ({ dir, read }: Source): readonly ClaudeSubagent[] =>
  markdownIn(join(dir, 'agents')).flatMap(path => {
    const text = read(path)
    if (text === undefined) return []
    const { fields, body } = fieldsOf(text)
    const { name, description = '', model } = fields
    return { name: name || nameOf(path), description, ...(model && { model }), prompt: body, path }
  })

type Fields = {
  readonly fields: Readonly<Partial<Record<'name' | 'description' | 'model', string>>>
  readonly body: string
}

/** Claude Code takes headers that aren't valid YAML, such as a description with a colon in it. */
const fieldsOf = (text: string): Fields => {
  try {
    const { text: value, body } = parseFrontmatter(text)
    const [name, description, model] = ['name', 'description', 'model'].map(key => value(key)?.trim())
    return {
      fields: { ...(name && { name }), ...(description && { description }), ...(model && { model }) },
      body: body.trim(),
    }
  } catch {
    return frontmatter(text)
  }
}

/** The header line by line: a key, a colon, and all that follows as the value. */
const frontmatter = (text: string): Fields => {
  const [, header, body = ''] = /^---[ \t]*\r?\n(.*?\r?\n)---[ \t]*(?:\r?\n(.*))?$/s.exec(text) ?? []
  if (header === undefined) return { fields: {}, body: text }
  const lines = header.split(/\r?\n/).flatMap(line => {
    const [, key, value = ''] = /^(\w[\w-]*):(.*)$/.exec(line) ?? []
    return key ? [[key, value.trim().replace(/^["']/, '').replace(/["']$/, '')]] : []
  })
  return { fields: Object.fromEntries(lines), body: body.trim() }
}

const hooks = ({ dir, read }: Source): readonly string[] =>
  ['settings.json', 'settings.local.json'].flatMap(name => {
    try {
      const settings: unknown = JSON.parse(read(join(dir, name)) ?? '{}')
      return isRecord(settings) && isRecord(settings.hooks) ? Object.keys(settings.hooks) : []
    } catch {
      return [] // Claude Code can't use it either.
    }
  })

const markdownIn = (dir: string): readonly string[] =>
  namesInFolder(dir)
    .filter(name => name.endsWith('.md'))
    .map(name => join(dir, name))

/** A linked folder counts. */
const foldersIn = (dir: string): readonly string[] =>
  namesInFolder(dir).filter(name => kindOf(join(dir, name)) === 'folder')

const kindOf = (path: string): 'file' | 'folder' | undefined => {
  try {
    const found = statSync(path)
    if (found.isFile()) return 'file'
    return found.isDirectory() ? 'folder' : undefined
  } catch {
    return undefined // Mostly there is none, or a link that leads nowhere.
  }
}

const nameOf = (path: string): string => basename(path, '.md')
