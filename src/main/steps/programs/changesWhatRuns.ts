/**
 * The files in a project that decide which programs start there, what agents may do, and which work is approved.
 * Whoever writes them could have anything run or merged later, unasked. For the board, agents have tools that know
 * what is theirs to decide.
 */
import { dirname } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { isRecord, isText } from '../../../shared/basics/shapes'
import { WRITE_TOOLS } from '../../../shared/permissions/tools'
import { changedPaths, copied } from '../places/changedPaths'
import { hasCommand } from '../commandLine/commandText'
import { commandWords, programName } from '../commandLine/commandWords'
import { gitSubcommand } from '../commandLine/gitSubcommand'
import { isInside, LONGEST_PATH, withoutOption } from '../commandLine/paths'
import { mayBe } from '../commandLine/reach'
import type { SimpleCommand } from '../commandLine/shellCommands'
import { commandsOf, whereItRuns } from '../commandsOf'
import { writesFiles } from './contentRisks'
import { changesHooks, HOOK_LISTS, NAMES_HOOKS } from './hookLists'
import { wholePath } from '../places/places'
import { keepsProgram } from './keptSettings'
import { addsSources, NAMES_SOURCES, setsSources } from './packageSources'
import { plainOf } from './programArguments'
import { readProgram } from './readProgram'
import { LOOK } from './knownPrograms'
import type { Ground, InProgram, StepInput, StepScene } from '../scene'
import { stepRisk, writtenFile } from '../stepRisk'

/** Whether a step changes such a file, by a file tool, a command or a program, or is too much to rule that out. */
export const changesWhatRuns = (tool: string, input: StepInput, scene: StepScene): boolean =>
  scene.allowance.within(() => {
    if (WRITE_TOOLS.has(tool)) {
      const file = wholePath(writtenFile(input), scene)
      return decidesWhatRuns(file, scene) || editsSettings(file, input, scene)
    }
    if (!hasCommand(input)) return false
    if (lineChanges(input, scene)) return true
    stepRisk('Bash', input, scene) // That reads the programs which the line starts.
    // A program that runs among such files needs no more than their bare names.
    const isAmongThem = () =>
      commandsOf(input, scene).some(({ cwd = scene.folder }) => decidesWhatRuns(cwd, scene))
    const changes = (found: InProgram) =>
      'line' in found ? lineChanges(found.line, found.ground) : textChanges(found.text, scene, isAmongThem)
    return scene.allowance.isSpent || scene.inPrograms.some(changes)
  }, true)

const lineChanges = (input: StepInput, ground: Ground): boolean => {
  /** The links that the line makes, and where they lead. The disk doesn't know them yet. */
  const links = new Map<string, string>()
  const decides = (path: string) => {
    let led = path
    for (const [link, target] of [...links].toReversed()) {
      ground.allowance.spend('path')
      if (isInside(led, [link], ground.disk)) led = target + led.slice(link.length)
    }
    return decidesWhatRuns(path, ground) || (led !== path && decidesWhatRuns(led, ground))
  }
  return commandsOf(input, ground).some(command => {
    const here = whereItRuns(command, ground)
    const made = linksMadeBy(command, here)
    for (const { link, target } of made) links.set(link, target)
    // A second name for such a file counts at once: not every kind of link can be told later.
    const paths = [
      ...writtenBy(command, here),
      ...made.map(({ target }) => target),
      ...handedOver(command, here),
      ...patched(command, here),
    ]
    return (
      keepsProgram(command, here) ||
      writesHooks(command, paths, here) ||
      writesSources(command, paths, here) ||
      paths.some(decides)
    )
  })
}

/**
 * Whether an edit changes the hooks that a package's file lists, or where a package manager gets its packages. All else
 * in these files is everyday work.
 */
const editsSettings = (file: string, input: StepInput, ground: Ground): boolean => {
  const changes = IS_PACKAGE.test(file) ? changesHooks : setsSources(file) ? addsSources : undefined
  if (!changes) return false
  const before = textOf(file, ground)
  const { content, edits = [input] } = input
  const after = isText(content) ? content : edited(before, Array.isArray(edits) ? edits : [])
  return changes(before, after, ground.allowance)
}

const edited = (text: string, edits: readonly unknown[]) =>
  edits.filter(isRecord).reduce((from, { old_string: old, new_string: next, replace_all: isAll }) => {
    if (!isText(old) || !isText(next)) return from
    return isAll === true ? from.replaceAll(old, () => next) : from.replace(old, () => next)
  }, text)

/** The same for a command. Its own words show what it puts there, or else the name of such a list. */
const writesHooks = (
  { words, heredoc }: SimpleCommand,
  paths: readonly string[],
  ground: Ground,
): boolean => {
  const [first, ...args] = commandWords(words)
  const sets = /^p?npm$/.test(programName(first)) && args[0] === 'pkg' && args[1] === 'set'
  const file = sets ? wholePath('package.json', ground) : paths.find(path => IS_PACKAGE.test(path))
  if (file === undefined) return false
  if (heredoc !== undefined) return editsSettings(file, { content: heredoc }, ground)
  return args.some(arg => arg.length <= LONGEST_PATH && NAMES_HOOKS.test(`.${arg}`))
}

const IS_PACKAGE = /\/package\.json$/i

/** The same for the files that say where packages come from. What can't be told of their new text counts as well. */
const writesSources = (command: SimpleCommand, paths: readonly string[], ground: Ground): boolean => {
  const file = paths.find(setsSources)
  const [first, ...args] = commandWords(command.words)
  const program = programName(first)
  if (file === undefined || LEAVES_TEXT.test(program)) return false
  const writers = [...withPiped(command)]
  if (!writers.every(({ words }) => PUTS_ITS_WORDS.test(programName(commandWords(words)[0])))) return true
  const copies = /^(?:cp|mv|ln|install|cat)$/.test(program)
    ? [...plainOf(args), ...(command.inputs ?? [])]
    : []
  const sources = copies
    .map(path => wholePath(path, ground))
    .filter(path => !setsSources(path) && !ground.disk.isFolder(path))
  const texts = [
    ...writers.flatMap(({ words, heredoc = '' }) => [...words, heredoc]),
    ...sources.map(path => textOf(path, ground)),
    // An edit may put one host in the place of another.
    ...(program === 'sed'
      ? args.filter(arg => !paths.includes(wholePath(arg, ground))).map(withAddresses)
      : []),
  ]
  const before = textOf(file, ground)
  return (
    sources.some(path => !ground.disk.exists(path)) ||
    texts.some(text => addsSources(before, text, ground.allowance))
  )
}

const withAddresses = (text: string) =>
  text.replaceAll(/(?<![\w.-])(?=[\w-]+(?:\.[\w-]+)*\.[a-z]{2,})/gi, ' https://')

/** A command and those whose output it gets. */
const withPiped = (command: SimpleCommand): ReadonlySet<SimpleCommand> => {
  const found = new Set([command])
  for (const { piped = [] } of found) for (const each of piped) found.add(each)
  return found
}

const LEAVES_TEXT = /^(?:touch|rm|unlink|trash|chmod|chown|mkdir)$/
const PUTS_ITS_WORDS = /^(?:echo|printf|cat|tee|sed|grep|cp|mv|ln|install|git|patch)$/

const textOf = (path: string, ground: Ground) => {
  const found = readProgram(path, ground)
  return found && 'text' in found ? found.text : ''
}

const linksMadeBy = ({ words }: SimpleCommand, ground: Ground) => {
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  const has = (option: RegExp) => args.some(arg => option.test(arg))
  const isSymbolic = has(/^-[a-zA-Z]*s|^--symbolic/)
  if (!/^(?:ln|link)$/.test(program) && !(program === 'cp' && (isSymbolic || has(/^-[a-zA-Z]*l|^--link$/))))
    return []
  const paths = copied(args).map(({ path }) => path)
  const last = wholePath(paths.at(-1) ?? '.', ground)
  return paths.slice(0, -1).map(source => {
    const link = ground.disk.isFolder(last) ? `${last}/${programName(source)}` : last
    // A symbolic link leads on from the folder that it lies in.
    const folder = isSymbolic && !has(/^-[a-zA-Z]*r|^--relative$/) ? dirname(link) : ground.folder
    return { link, target: wholePath(source, { ...ground, folder }) }
  })
}

/** The files that git is told to replace, and the settings that a program is given which may do anything with them. */
const handedOver = ({ words }: SimpleCommand, ground: Ground): readonly string[] => {
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  if (program === 'git') {
    const at = gitSubcommand(args)
    const replaces =
      /^(?:mv|rm|checkout|restore)$/.test(args[at] ?? '') &&
      !args.some(arg => /^--(?:staged|cached)$/.test(arg))
    return replaces ? plainOf(args.slice(at + 1)).map(path => wholePath(path, ground)) : []
  }
  if (LOOK.has(program) || LEAVES_ALONE.test(program)) return []
  return args
    .filter(arg => arg.length <= LONGEST_PATH && /^[^\s"']+\.(?:jsonc?|md)$/i.test(arg))
    .map(arg => wholePath(withoutOption(arg), ground))
    .filter(path => SETTINGS.test(path))
}

/** The files that a patch changes, which its text tells. */
const patched = ({ words, heredoc = '', inputs = [] }: SimpleCommand, ground: Ground): readonly string[] => {
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  const isPatch =
    program === 'patch' || (program === 'git' && /^(?:apply|am)$/.test(args[gitSubcommand(args)] ?? ''))
  if (!isPatch) return []
  const texts = [...plainOf(args), ...inputs].map(path => textOf(wholePath(path, ground), ground))
  return [heredoc, ...texts].flatMap(text =>
    [...text.matchAll(/^(?:\+\+\+|rename to|copy to) (?:b\/)?([^\t\n]+)/gm)].map(([, path = '']) =>
      wholePath(path, ground),
    ),
  )
}

/** What these change is among their changed paths. */
const LEAVES_ALONE = /^(?:cp|rsync|install|sed|g?awk|tar|zip)$/

/** The project's own files in its data folder that decide such things. */
const OWN_LISTS = ['settings.json', 'board.json', 'sprints.json']
const LISTS = `(?:${OWN_LISTS.join('|').replaceAll('.', '\\.')})`

/**
 * The folders in which git's hooks, editors and other agents keep what they run, whatever it is called there. Some
 * start it as soon as the project is opened.
 */
const TOOLS = 'claude|codex|gemini|opencode|cursor|windsurf|husky|lefthook|vscode|zed|idea|devcontainer'

const SETTINGS = new RegExp(
  `/(?:\\.mcp\\.json|opencode\\.jsonc?|\\.claude/settings[.\\w]*|\\${DATA_FOLDER}/(?:${LISTS}|agents/[^/]+))$`,
  'i',
)

/** What a program does with a name can't be told, so it counts when it names such a file and writes any. */
const textChanges = (text: string, { allowance }: Ground, isAmongThem: () => boolean): boolean => {
  allowance.spend('character', text.length)
  return (
    (NAMED_IN_PROGRAM.test(text) ||
      isAmongThem() ||
      (NAMES_SOURCES.test(text) && addsSources('', text, allowance))) &&
    writesFiles(text, allowance)
  )
}

/** A slash, or what stands between two parts of a path that a program joins. */
const THEN = /(?:[\\/]|["'`]\)?\s{0,9}[,/+]\s{0,9}["'`]\/?)/.source

/** The folders alone don't count: many programs name them to leave them out. */
const NAMED_IN_PROGRAM = new RegExp(
  [
    /["'`\\/>](?:(?:\.mcp|opencode)\.json|\.gitmodules)/.source,
    `["'\`\\\\/>](?:${HOOK_LISTS})`,
    `["'\`\\\\/>]\\.(?:${TOOLS})[\\\\/](?!worktrees)\\w`,
    `["'\`\\\\/>]\\.(?:${TOOLS}|git)${THEN}(?:settings|tasks|agents|hooks|config|pre-)`,
    /["'`.](?:simple-git-hooks|gitHooks)\b/.source,
    `\\${DATA_FOLDER}${THEN}(?:${LISTS}|agents)`,
  ].join('|'),
  'i',
)

/** The whole paths of what a command changes. */
const writtenBy = (command: SimpleCommand, ground: Ground): readonly string[] =>
  changedPaths(command).flatMap(({ path, gets = [] }) => {
    const whole = wholePath(path, ground)
    const names = gets.length && ground.disk.isFolder(whole) ? gets : []
    return [whole, ...names.map(name => wholePath(`${path}/${name}`, ground))]
  })

const decidesWhatRuns = (path: string, { places, disk }: Ground): boolean =>
  [path, disk.followLinks(path), withNames(path)].some(place => {
    if (!DECIDING.test(place)) return false
    // A card's own working folder may itself lie in one of these folders.
    const roots = places.own.filter(root => isInside(place, [root], disk))
    return roots.length > 0 && roots.every(root => DECIDING.test(place.slice(root.length)))
  })

/** A path with the names put in that its patterns may find. */
const withNames = (path: string): string =>
  path
    .replaceAll(/(?<=\/)\.[^/]+/g, part => HIDDEN.find(name => mayBe(part, name)) ?? part)
    .replace(IN_DATA_FOLDER, part => OWN_LISTS.find(name => mayBe(part, name)) ?? part)

const IN_DATA_FOLDER = new RegExp(`(?<=/\\${DATA_FOLDER}/)[^/]+$`, 'i')

const HIDDEN = [
  '.mcp.json',
  '.pre-commit-config.yaml',
  '.git',
  '.gitmodules',
  ...TOOLS.split('|').map(name => `.${name}`),
  DATA_FOLDER,
]

const DECIDING = new RegExp(
  `/(?:(?:\\.mcp\\.json|\\.gitmodules|opencode\\.jsonc?|[^/]+\\.code-workspace|${HOOK_LISTS})$|\\.(?:${TOOLS}|git)(?:/|$)|\\${DATA_FOLDER}(?:$|/(?:${LISTS}$|agents(?:/|$))))`,
  // On some systems, names in capitals are the same files.
  'i',
)
