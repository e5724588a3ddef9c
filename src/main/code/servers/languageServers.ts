/** The language servers that the app knows, and finding one that is installed. */
import { delimiter, join } from 'node:path'
import { homeFolder } from '../../../shell/folders'
import { findInDirs } from '../../runtimes/findProgram'
import { pathFolders } from '../../runtimes/installFolders'
import { programCommand } from '../../runtimes/platform'
import { runProgram } from '../../runtimes/runProgram'

/** A program, by its name or its path, and its arguments. */
export type ServerCommand = readonly [program: string, ...args: string[]]

export type ServerDefinition = {
  readonly id: string
  readonly name: string
  /** As the editor names them. */
  readonly languages: readonly string[]
  /** The files that it reads. */
  readonly files: RegExp
  /** In the order to try. */
  readonly commands: readonly ServerCommand[]
  /** The arguments of a trial run, for a program that may be there without working. */
  readonly check?: readonly string[]
  readonly init?: object
  /** What it is told whenever it asks for its settings. */
  readonly configuration?: object
  /** It reads what a document includes only when that opens, whatever it is told of changes. */
  readonly readsAtOpening?: true
}

const SERVERS = [
  {
    id: 'python',
    name: 'Pyright',
    languages: ['python'],
    files: /\.pyi?$/,
    commands: [['pyright-langserver', '--stdio'], ['basedpyright-langserver', '--stdio'], ['pylsp']],
  },
  { id: 'go', name: 'gopls', languages: ['go'], files: /\.go$|(?:^|\/)go\.mod$/, commands: [['gopls']] },
  {
    id: 'rust',
    name: 'rust-analyzer',
    languages: ['rust'],
    files: /\.rs$|(?:^|\/)Cargo\.toml$/,
    commands: [['rust-analyzer']],
    check: ['--version'],
    // Both would run the project's own code.
    init: { cargo: { buildScripts: { enable: false } }, procMacro: { enable: false } },
  },
  {
    id: 'c',
    name: 'clangd',
    languages: ['c', 'cpp'],
    files: /\.(?:c|h|cc|hh|[ch]pp|[ch]xx)$/,
    commands: [['clangd']],
    readsAtOpening: true,
  },
  { id: 'ruby', name: 'ruby-lsp', languages: ['ruby'], files: /\.rb$/, commands: [['ruby-lsp']] },
] as const satisfies readonly ServerDefinition[]

const INSTALL = {
  python: 'npm install -g pyright',
  go: 'go install golang.org/x/tools/gopls@latest',
  rust: 'rustup component add rust-analyzer',
  ruby: 'gem install ruby-lsp',
} as const

/** clangd comes with the system's packages, under another name in each. */
const CLANGD = {
  'apt-get': 'sudo apt-get install clangd',
  dnf: 'sudo dnf install clang-tools-extra',
  pacman: 'sudo pacman -S clang',
  zypper: 'sudo zypper install clang-tools',
  winget: 'winget install LLVM.LLVM',
  brew: 'brew install llvm',
} as const

/** A command for the person's terminal that installs a server. */
export const installCommand = (server: keyof typeof INSTALL | 'c'): string => {
  if (server !== 'c') return INSTALL[server]
  const found = Object.entries(CLANGD).find(([manager]) => findOnPath(manager))
  return found?.[1] ?? CLANGD.brew
}

export const serverFor = (language: string): (typeof SERVERS)[number] | undefined =>
  SERVERS.find(({ languages }) => languages.some(each => each === language))

/** The first of a server's commands that is installed and works. */
export const resolveServer = async (server: ServerDefinition): Promise<ServerCommand | undefined> => {
  for (const command of installedCommands(server)) {
    if (!server.check || (await passes(command[0], server.check))) return command
  }
  return undefined
}

export const installedCommands = ({ commands }: ServerDefinition): readonly ServerCommand[] =>
  commands.flatMap(([name, ...args]): ServerCommand[] => {
    const program = findOnPath(name)
    return program ? [[program, ...args]] : []
  })

const findOnPath = (name: string): string | undefined =>
  findInDirs(name, [
    ...(process.env.LSP_BIN_DIRS ?? '').split(delimiter),
    ...pathFolders(process.env),
    join(homeFolder(), 'go', 'bin'),
    join(homeFolder(), '.cargo', 'bin'),
    '/opt/homebrew/bin',
    '/usr/local/bin',
    // Homebrew doesn't link clangd, since macOS has programs of the same names.
    '/opt/homebrew/opt/llvm/bin',
    '/usr/local/opt/llvm/bin',
  ])

/** By program: how its one trial run went. */
const works = new Map<string, Promise<boolean>>()

const passes = (program: string, check: readonly string[]): Promise<boolean> => {
  const trial =
    works.get(program) ??
    runProgram(programCommand(program, check), { env: process.env, limitMs: 5000 }).then(
      () => true,
      () => false,
    )
  works.set(program, trial)
  return trial
}
