/** Says what a shell command does. */
import { DATA_FOLDER as DATA, PRODUCT_NAME } from '../../../shared/app/brand'
import type { View } from '../../../shared/app/view'
import { plural } from '../../../shared/basics/words'
import type { ShellCommand } from './shellLine'
import { shellCommands } from './shellLine'
import type { StepLabel } from './stepWords'
import { base, pair, quote } from './stepWords'

/** Where macOS keeps the app's own data, without the blank that would split the path. */
const APP_DIR = `Application_Support/${PRODUCT_NAME}`

/**
 * Programs and what they are told to do decide, not the words in quotes or the names of files and branches. Where the
 * rules aren't sure, it is just a command.
 */
export const commandLabel = (
  command: string,
  output?: string,
  appData?: string,
  view: View = 'developer',
): StepLabel => {
  const whole = joined(command.trim())
  const commands = shellCommands(whole)
  const ofGit = commands.some(({ program }) => program === 'git')
  // A line isn't named after what it only looks at on its way to something else.
  const acts = commands.filter(one => !onlyLooks(one))
  return (
    (ofGit ? undefined : workspaceLabel(whole, appData ? joined(appData) : undefined)) ??
    projectLabel(acts, output) ??
    (acts.length ? actLabel(acts, view) : lookLabel(commands, view)) ??
    pair('Running a command', 'Ran a command')
  )
}

const joined = (text: string): string => text.replaceAll('Application Support', 'Application_Support')

const WRITES = /(?<![>&])>{1,2}(?![>&])|\b(?:tee|rm|mv|cp|touch|mkdir)\b|\bsed\s+-i|writeFileSync/
const PATHS = /(?:[\w.~-]*\/)+[\w.*-]+|[\w.-]+\.(?:json|md|tsx|ts|js|mjs|css|png|txt)\b/g

/** A command confined to the app's own data is work on the workspace, whatever program does it. */
const workspaceLabel = (command: string, appData: string | undefined): StepLabel | undefined => {
  const ofApp = (text: string): boolean =>
    text.includes(APP_DIR) || Boolean(appData && text.includes(appData))
  const isData = (path: string): boolean => path.includes(`${DATA}/`) || path.startsWith(DATA) || ofApp(path)
  if (!command.includes(`${DATA}/`) && !ofApp(command)) return undefined
  if (!(command.match(PATHS) ?? []).every(isData)) return undefined
  if (WRITES.test(command)) return pair('Updating workspace data', 'Updated workspace data')
  if (/board\.json|sprints\.json/.test(command)) return pair('Checking the board', 'Checked the board')
  if (/state\.json|tasks?\b/.test(command)) return pair('Reading task status', 'Read task status')
  if (/notes?\//.test(command)) return pair('Searching notes', 'Searched notes')
  return pair('Reading workspace data', 'Read workspace data')
}

/** The scripts of a project begin with one of these, and with "run" or without. */
const RUNNERS = /^(?:npm|pnpm|yarn|bun|turbo|make) (?:run )?/

const E2E = /^(?:playwright test|run \S*\btest:e2e)\b/
const TESTS = /^(?:vitest|jest|pytest|go test|cargo test|run test)\b/
const TYPES = /^(?:(?:\S+-)?tsc|run \S*\btypecheck)\b/
const BUILDS = /^(?:run (?:build|package)\b|(?:electron-vite|vite|next|cargo|go) build\b|make(?: all)?$)/
const INSTALLS = /^(?:(?:npm (?:i|install|ci)|pnpm (?:i|install)|pip3? install)\b|yarn(?: install)?$)/
const STYLE = /^(?:eslint|prettier|run lint)\b/

const projectLabel = (acts: readonly ShellCommand[], output: string | undefined): StepLabel | undefined => {
  const told = acts.map(({ program, plain }) => [program, ...plain].join(' '))
  const are = (rule: RegExp, lines = told): boolean =>
    lines.some(line => rule.test(line) || rule.test(line.replace(RUNNERS, 'run ')))
  const tests = pair('Running tests', 'Ran tests', testResult(output))
  if (are(E2E)) return pair('Running end-to-end tests', 'Ran end-to-end tests', testResult(output))
  if (are(TESTS, told.slice(0, 1))) return tests
  if (are(TYPES)) {
    const errors = output?.split('error TS').length ?? 1
    return pair('Checking types', 'Checked types', errors > 1 ? plural(errors - 1, 'error') : undefined)
  }
  if (are(BUILDS)) return pair('Building the app', 'Built the app')
  if (are(INSTALLS)) return pair('Installing packages', 'Installed packages')
  if (are(STYLE)) return pair('Checking the code style', 'Checked the code style')
  return are(TESTS) ? tests : undefined
}

/** What looks and leaves everything as it is, unless its output goes to a file. Others stand beside real work. */
const READERS: ReadonlySet<string> = new Set(['cat', 'head', 'tail', 'less', 'wc', 'sed'])
const LOOKERS: ReadonlySet<string> = new Set([
  ...READERS,
  ...'grep rg ls find tree pwd du df stat file which date diff'.split(' '),
  ...'sort uniq cut tr awk jq nl column'.split(' '),
  ...'cd echo printf true test sleep export mkdir'.split(' '),
])
const LOOKS_OF_GIT: ReadonlySet<string> = new Set(['status', 'diff', 'log', 'show'])

/** The options with which a looker changes files, or may. */
const CHANGES: ReadonlyMap<string, RegExp> = new Map([
  ['find', /^-(?:delete|exec|ok|fprint|fls)/],
  ['sed', /^-(?:\w*i|-in-place)/],
])

const onlyLooks = ({ program, plain, options, writes }: ShellCommand): boolean => {
  if (writes !== undefined) return false
  if (program === 'git') return LOOKS_OF_GIT.has(plain[0] ?? '')
  return LOOKERS.has(program) && !options.some(option => CHANGES.get(program)?.test(option))
}

/** What else a line does, when one sentence is true of all of it. */
const actLabel = (acts: readonly ShellCommand[], view: View): StepLabel | undefined => {
  const [first] = acts
  if (first && acts.every(({ program, writes }) => program === 'git' && !writes)) return gitLabel(first, view)
  const [file, ...others] = acts.map(writtenBy)
  return file && !others.includes(undefined)
    ? pair(`Writing ${base(file)}`, `Wrote ${base(file)}`)
    : undefined
}

const writtenBy = ({ program, plain, writes }: ShellCommand): string | undefined => {
  if (program === 'tee') return plain[0]
  return LOOKERS.has(program) || (program === 'git' && LOOKS_OF_GIT.has(plain[0] ?? '')) ? writes : undefined
}

const lookLabel = (commands: readonly ShellCommand[], view: View): StepLabel | undefined => {
  for (const command of commands) {
    const label = command.program === 'git' ? gitLabel(command, view) : readingLabel(command)
    if (label) return label
  }
  return undefined
}

type Wording = readonly [active: string, done: string]

const GIT: ReadonlyMap<string, Wording> = new Map([
  ['status', ['Checking git status', 'Checked git status']],
  ['diff', ['Looking at the changes', 'Looked at the changes']],
  ['log', ['Reading git history', 'Read git history']],
  ['show', ['Reading a commit', 'Read a commit']],
  ['add', ['Staging changes', 'Staged changes']],
  ['commit', ['Committing', 'Committed changes']],
  ['push', ['Pushing', 'Pushed']],
  ['pull', ['Pulling', 'Pulled']],
  ['checkout', ['Switching branches', 'Switched branches']],
  ['switch', ['Switching branches', 'Switched branches']],
  ['branch', ['Checking branches', 'Checked branches']],
])

const SAVED: Wording = ['Saving a checkpoint', 'Saved a checkpoint']
const SYNCED: Wording = ['Syncing the project', 'Synced the project']
const READY: Wording = ['Getting the work ready', 'Got the work ready']

/** For people who don't know git. */
const PLAIN_GIT: ReadonlyMap<string, Wording> = new Map([
  ['add', SAVED],
  ['commit', SAVED],
  ['push', SYNCED],
  ['pull', SYNCED],
  ['checkout', READY],
  ['switch', READY],
])

const gitLabel = ({ plain, options }: ShellCommand, view: View): StepLabel | undefined => {
  const [subcommand, ...named] = plain
  if (!subcommand) return undefined
  if (view === 'simple') {
    return pair(...(PLAIN_GIT.get(subcommand) ?? ['Looking over the work', 'Looked over the work']))
  }
  // With a name, the one makes or deletes that branch. With files, the other takes back what changed in them.
  const isOther =
    (subcommand === 'branch' && named.length > 0) || (subcommand === 'checkout' && options.includes('--'))
  return pair(...((isOther ? undefined : GIT.get(subcommand)) ?? ['Running git', `Ran git ${subcommand}`]))
}

const readingLabel = ({ program, plain, options }: ShellCommand): StepLabel | undefined => {
  const [first, second] = plain
  if ((program === 'grep' || program === 'rg') && first) {
    return pair(`Searching code for ${quote(first)}`, `Searched code for ${quote(first)}`)
  }
  if (['ls', 'find', 'tree'].includes(program)) return pair('Looking through files', 'Looked through files')
  if (!READERS.has(program)) return undefined
  // What `sed` is told to print stands before the file.
  const file = program === 'sed' ? options.includes('-n') && second : first
  return file ? pair(`Reading ${base(file)}`, `Read ${base(file)}`) : undefined
}

/** How tests went, such as "3 failed, 314 passed". */
export const testResult = (output: string | undefined): string | undefined => {
  if (!output) return undefined
  const failed = Number(/(\d+)\s+failed/i.exec(output)?.[1] ?? 0)
  const passed = (/Tests?\s+(\d+)\s+passed/i.exec(output) ?? /(\d+)\s+passed/i.exec(output))?.[1]
  const parts = [failed > 0 && `${failed} failed`, passed && `${passed} passed`]
  return parts.filter(Boolean).join(', ') || undefined
}
