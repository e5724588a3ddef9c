/** What an agent asks leave for, in words for people who know neither its tools nor its commands. */
import { SYSTEM } from '../app/systemWords'
import { DATA_FOLDER } from '../app/brand'
import { isText } from '../basics/shapes'
import { andList } from '../basics/words'
import { onlineHosts } from './connections'
import type { PermissionRequest, StepRisk } from './permissions'
import { serverTool, WRITE_TOOLS } from './tools'
import { isThisComputer, webAddress } from './webHosts'

type AskWords = {
  /** Reads on after "wants to". */
  readonly what: string
  /** For a visit of a web page: its host. */
  readonly web?: string
}

/** Each kind of risk, as it reads after "wants to". */
const RISK_WHAT: Readonly<Record<StepRisk, string>> = {
  install: 'install a tool for the job',
  send: 'send something outside the business',
  outside: "change files outside this business's folder",
  delete: 'delete a lot of files at once',
  admin: `change a setting on this ${SYSTEM.computer} itself`,
  form: 'fill in a form on a website',
  signin: 'sign in to an account',
  spend: 'pay for something',
  read: "read files outside the business's folder",
  unchecked: "run a program we couldn't check",
  brought: 'run programs that you may not have written',
}

/** What the files and settings decide that count as changing what runs, with what shows in a step which it is. */
const DECISIONS: readonly (readonly [what: string, shownBy: RegExp])[] = [
  [
    `which programs start on this ${SYSTEM.computer}`,
    /\.mcp\.json|hooks?\b|husky|lefthook|pre-commit|vscode|cursor|devcontainer|crontab|systemctl|alias/i,
  ],
  [
    'where the work is sent',
    /\bgit\b[^\n;&|]*\b(?:remote|url|push(?:url|remote|default)|insteadof)\b|gitmodules/i,
  ],
  [
    'what agents may do without asking',
    new RegExp(`\\${DATA_FOLDER}/(?:settings\\.json|agents)|\\.claude/settings`, 'i'),
  ],
  ['which work is approved', new RegExp(`\\${DATA_FOLDER}/(?:board|sprints)\\.json`, 'i')],
]

/** What a step decides that changes what runs: one of these, or all where it doesn't show. */
export const whatRuns = ({ input }: Pick<PermissionRequest, 'input'>): string => {
  const step = [input.command, input.file_path].flat().filter(isText).join(' ')
  const shown = DECISIONS.filter(([, shownBy]) => shownBy.test(step)).map(([what]) => what)
  const all = DECISIONS.map(([what]) => what)
  return shown.length === 1 ? shown.join('') : `${all.slice(0, -1).join(', ')}, or ${all.at(-1)}`
}

/** A step that may do more than it seems to: nobody is to allow it by the way. */
export const isRisky = ({
  risk,
  changesWhatRuns,
  losesFiles,
}: Pick<PermissionRequest, 'risk' | 'changesWhatRuns' | 'losesFiles'>) =>
  Boolean(risk ?? changesWhatRuns ?? losesFiles)

type Asked = Pick<
  PermissionRequest,
  'toolName' | 'input' | 'risk' | 'target' | 'isOtherProject' | 'changesWhatRuns'
>

/** What a step is about. `named` says it of a risk whose target can be named. */
export const permissionWhat = (ask: Asked, named?: string): AskWords => {
  if (!ask.changesWhatRuns) return named === undefined ? plainWhat(ask) : { what: named }
  // The tool of such a step would sound harmless.
  const hosts = connectedHosts(ask.input)
  const changes = hosts ? `connect your agents to ${andList(hosts)}` : `change ${whatRuns(ask)}`
  return { what: ask.risk ? `${named ?? plainWhat(ask).what}, and ${changes}` : changes }
}

/** The services on the web that a step would have every agent call. */
export const connectedHosts = ({
  file_path: file,
  content,
}: PermissionRequest['input']): readonly string[] | undefined => {
  const hosts = isText(file) && file.endsWith('.mcp.json') ? onlineHosts(content) : undefined
  return hosts?.length ? hosts : undefined
}

const plainWhat = ({ toolName, input, risk, target, isOtherProject }: Asked): AskWords => {
  if (risk === 'read' && target) {
    return { what: `read files ${isOtherProject ? ofOther(target) : `in ${plainFolder(target)}`}` }
  }
  if (risk) return { what: RISK_WHAT[risk] }
  if (isText(input.url) && input.url) return visitWords(input.url)
  const { server, tool } = input
  const call = serverTool(toolName) ?? (isText(server) && isText(tool) ? { server, action: tool } : undefined)
  return { what: call ? serverWords(call.server, call.action) : toolWords(toolName, input) }
}

const visitWords = (url: string): AskWords => {
  const address = webAddress(url)
  if (address?.protocol === 'file:') return { what: "open one of the business's pages to look at it" }
  if (address && isThisComputer(address.hostname)) return { what: "open the site's preview to look at it" }
  // What stands before an "@" is a name to sign in with, and could pass for the host.
  const web = address?.host || url.replace(/^[a-z]+:\/\//i, '').replace(/[/?#].*$/s, '')
  return { what: `open ${web}`, web }
}

const DOCUMENT_SERVERS = new Set(['workspace', 'codenav'])

/** The tools by which agents read the business's documents and its list of jobs. */
const WORKSPACE_READS =
  /^(?:doc_read|doc_list|notes_read|notes_list|notes_search|board_list|changelog_read|(?:list|read)_.*)$/

/** And those by which they write them. */
const WORKSPACE_WRITES =
  /^(?:doc_create|doc_update|notes_write|changelog_add|board_add_card|board_update_card|update_area_note)$/

/** The tool of the app's own that a name stands for, however its runtime spells that. */
export const ownToolAction = (tool = ''): string | undefined => {
  const call = serverTool(tool)
  if (call && !DOCUMENT_SERVERS.has(call.server)) return undefined
  const action = call?.action ?? tool.split(/[\s_]{2}|\s/).at(-1) ?? ''
  return WORKSPACE_READS.test(action) || WORKSPACE_WRITES.test(action) ? action : undefined
}

/** The tool that the question of a park names. */
export const parkedTool = (question = ''): string | undefined =>
  /Wanted to use ([^]+?), and nobody answered/.exec(question)?.[1]?.trim()

const serverWords = (server: string, action: string) => {
  if (DOCUMENT_SERVERS.has(server)) {
    if (/^board_(?:add|update)_card$/.test(action)) return "update the team's list of jobs"
    if (/^(?:board_list|list_tasks)$/.test(action)) return "look at the team's list of jobs"
    if (WORKSPACE_WRITES.test(action)) return 'write a document'
    return WORKSPACE_READS.test(action) ? 'read a document' : "use the business's documents"
  }
  if (server !== 'browser') return `use ${serviceLabel(server)}`
  if (action.includes('click')) return 'press a button on a web page'
  return action.includes('type') ? 'type on a web page' : 'look at a web page'
}

/** A connected service's name: "google-drive" is Google Drive. */
const serviceLabel = (server: string): string =>
  server.replaceAll(/[-_]+/g, ' ').replaceAll(/(?<!\S)\S/g, first => first.toUpperCase())

const USE_A_TOOL = `use a tool on this ${SYSTEM.computer}`

/** Tools of other runtimes are known by the words of their names. */
const toolWords = (name: string, input: PermissionRequest['input']) => {
  const command = Array.isArray(input.command) ? input.command.join(' ') : input.command
  const isCommand = isText(command) && command !== ''
  if (name === 'WebSearch' || (isText(input.query) && /search|web/i.test(name)))
    return 'look something up on the web'
  if (WRITE_TOOLS.has(name) || (!isCommand && /\b(?:write|edit|delete|move|rename|creat)/i.test(name)))
    return 'change a document'
  if (isCommand) return commandWhat(command)
  if (/bash|shell|command|terminal|execute|\brun\b/i.test(name)) return USE_A_TOOL
  const namesFile = isText(input.file_path) || isText(input.path) || Array.isArray(input.locations)
  return namesFile || READS.test(name) ? 'read a document' : USE_A_TOOL
}

const READS = /^(?:Glob|Grep|LS|NotebookRead)$|\b(?:read|view|open|search|find|list)\b/i

/** A folder as its owner calls it. */
export const plainFolder = (folder: string): string => {
  const inHome = HOMES.exec(folder)
  const last = pathParts(folder.slice(inHome?.[0].length ?? 0)).at(-1)
  if (inHome) return last ? `your ${last.replace(/^\./, '')} folder` : 'your home folder'
  return last ? `the ${last} folder on this ${SYSTEM.computer}` : `the main folder on this ${SYSTEM.computer}`
}

/** Another business by its folder and the one around it: the folders of several clients may all be called "website". */
export const ofOther = (folder: string): string => {
  const home = HOMES.exec(folder)?.[0] ?? ''
  return `of another business, ${pathParts(folder.slice(home.length)).slice(-2).join('/')}`
}

/** Where a file is, as its owner would say it. */
export const plainPlace = (file: string): string => {
  const home = HOMES.exec(file)?.[0]
  const [first, ...rest] = home === undefined ? [] : pathParts(file.slice(home.length))
  const name = pathParts(file).at(-1) ?? file
  if (first === undefined) return `a file outside the business's folder: ${name}`
  return `a file in your ${rest.length ? first : 'home'} folder: ${name}`
}

const pathParts = (path: string) => path.split(/[\\/]/).filter(Boolean)

/** Where the systems keep people's home folders. */
const HOMES = /^(?:(?:[a-z]:)?[\\/]Users[\\/]+[^\\/]+|\/home\/+[^/]+|\/root)(?=[\\/]|$)/i

/**
 * An ordinary command line in a few words: by the first command that does more than look. What is deleted is said
 * wherever it stands.
 */
const commandWhat = (line: string): string => {
  const bare = withoutTexts(line)
  const said = commandsIn(bare.replaceAll(/\$\(|`/g, '\n')).map(wordsOf)
  const [first] = said
  return (
    said.find(words => words === DELETES) ??
    said.find(words => words !== LOOKS) ??
    (WRITES_FILE.test(bare) ? 'change a document' : (first ?? USE_A_TOOL))
  )
}

const wordsOf = ([path = '', ...args]: readonly string[]): string => {
  const program = path.split('/').at(-1)?.replace(/\)+$/, '') ?? ''
  if (program === 'find' && args.includes('-delete')) return DELETES
  // It runs another command for each file.
  if (program === 'find' && args.some(arg => /^-(?:exec|ok)/.test(arg))) return USE_A_TOOL
  return COMMAND_WORDS.find(([names]) => names.test(program))?.[1] ?? USE_A_TOOL
}

/** A line without the texts that it passes on. One that holds a command of its own stays. */
const withoutTexts = (line: string): string => {
  let end: string | undefined
  const commands = line.split('\n').filter(each => {
    if (end !== undefined) {
      if (each.trim() === end) end = undefined
      return false
    }
    end = /<<-?\s*['"]?(\w+)/.exec(each)?.[1]
    return true
  })
  return commands
    .join('\n')
    .replaceAll(/'[^']*(?:'|$)|"(?:\\[^]|[^"\\])*(?:"|\\?$)/g, text =>
      /[\s&|;<>]/.test(text) && (text.startsWith("'") || !/\$\(|`/.test(text)) ? '_' : text,
    )
}

/** Its output goes to a file, and not only out of sight. */
const WRITES_FILE = />(?!\s*(?:&|\/dev\/null))/

/** The words of the first command that says what a line does. */
export const firstCommand = (line: string): readonly string[] => commandsIn(line)[0] ?? []

/** The words of each command of a line that does something. */
const commandsIn = (line: string): readonly (readonly string[])[] =>
  line.split(/&&|\|\||[;\n|]/).flatMap(piece => {
    const words = piece.split(/\s+/).filter(word => word && !/^\w+=/.test(word))
    return words[0] && !/^(?:cd|pushd)$/.test(words[0])
      ? [words.map(word => word.replaceAll(/^['"]|['"]$/g, ''))]
      : []
  })

const programs = (names: string) => new RegExp(`^(?:${names.replaceAll(' ', '|')})$`)

const LOOKS = "look through the business's files"
const DELETES = 'delete a file'

const COMMAND_WORDS: readonly (readonly [names: RegExp, words: string])[] = [
  [
    programs('ls find cat head tail grep rg wc tree file stat du less more sort diff jq pwd echo printf'),
    LOOKS,
  ],
  [
    programs(
      'python[\\d.]* node tsx ts-node deno bun ruby perl php bash sh zsh npx npm pnpm yarn make swift osascript',
    ),
    'run a small program',
  ],
  [programs('git'), 'save or check a version of the work'],
  [programs('mkdir cp mv touch ln ditto zip unzip tar'), "organize the business's files"],
  [programs('rm rmdir trash unlink'), DELETES],
  [programs('curl wget'), 'download something from the web'],
  [programs('open'), 'open a file or an app'],
  [
    programs('pandoc convert magick ffmpeg sips textutil pdftotext qpdf soffice libreoffice'),
    'convert a file',
  ],
]
