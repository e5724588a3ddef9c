/**
 * Choosing a folder. A browser never tells its page where a folder lies, so the system's own dialog is opened
 * by a program that comes with the desktop; where there is none, the page shows the folders by itself.
 */
import { execFile } from 'node:child_process'
import { mkdirSync, readdirSync, statSync, type Dirent } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { FolderList } from '../shared/channels/desktop'
import { homeFolder } from './folders'

/**
 * Has the person choose a folder in the system's dialog. Gives null when they choose none, and nothing when
 * this system has no such dialog.
 */
export const pickInSystemDialog = async (title: string): Promise<string | null | undefined> => {
  for (const program of folderDialogs(title)) {
    const chosen = await run(program)
    if (chosen !== undefined) return chosen ? resolve(chosen) : null
  }
  return undefined
}

/** What the page's own dialog shows of a folder; of the person's home folder when none is named. */
export const listFolders = (path: string | null): FolderList => {
  const folder = resolve(path ?? homeFolder())
  const parent = dirname(folder)
  const names = readdirSync(folder, { withFileTypes: true })
    .filter(entry => !entry.name.startsWith('.') && isFolder(entry, folder))
    .map(({ name }) => name)
  return {
    path: folder,
    parent: parent === folder ? null : parent,
    folders: names
      .toSorted((one, other) => one.localeCompare(other, undefined, { numeric: true }))
      .map(name => ({ name, path: join(folder, name) })),
  }
}

/** Makes a folder in another and gives its path. */
export const makeFolder = (parent: string, name: string): string => {
  const folder = join(parent, name)
  if (dirname(folder) !== resolve(parent)) throw new Error(`“${name}” can't be the name of a folder.`)
  mkdirSync(folder)
  return folder
}

/** A program that shows the dialog and prints the chosen path. */
type DialogProgram = {
  readonly file: string
  readonly args: readonly string[]
  readonly env?: NodeJS.ProcessEnv
  /** The exit code by which it says that the person chose nothing; without one it prints nothing then. */
  readonly cancelled?: number
}

/** The programs to try, in order. The title is always a value of its own, never part of a script. */
export const folderDialogs = (title: string, platform = process.platform): readonly DialogProgram[] => {
  if (platform === 'darwin') return [{ file: 'osascript', args: ['-e', APPLE_SCRIPT, '--', title] }]
  if (platform === 'win32') {
    const args = ['-NoProfile', '-STA', '-Command', POWERSHELL_SCRIPT]
    return [{ file: 'powershell.exe', args, env: { DIALOG_TITLE: title } }]
  }
  return [
    { file: 'zenity', args: ['--file-selection', '--directory', `--title=${title}`], cancelled: 1 },
    { file: 'kdialog', args: [`--title=${title}`, '--getexistingdirectory'], cancelled: 1 },
  ]
}

/** The button reads "Choose" by itself. */
const APPLE_SCRIPT = `
on run argv
  try
    activate
    return POSIX path of (choose folder with prompt (item 1 of argv))
  on error number -128
    return ""
  end try
end run`

/**
 * Windows hides the first window of a program that is started without a console. An empty one takes that place;
 * it also keeps the dialog in front.
 */
const POWERSHELL_SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.Show()
$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $env:DIALOG_TITLE }
if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Out.Write($dialog.SelectedPath) }`

/** Gives what the person chose, "" when that is nothing, or undefined when the program couldn't ask. */
const run = ({ file, args, env, cancelled }: DialogProgram): Promise<string | undefined> =>
  new Promise(answer => {
    // The dialogs of Linux begin in the folder where they are started.
    const options = { cwd: homeFolder(), env: { ...process.env, ...env }, windowsHide: true }
    execFile(file, args, options, (error, printed) => {
      if (!error) return answer(printed.replace(/\r?\n$/, ''))
      if (error.code === cancelled) return answer('')
      if (error.code !== 'ENOENT') console.error("Couldn't show the system's folder dialog", error)
      answer(undefined)
    })
  })

const isFolder = (entry: Dirent, parent: string): boolean => {
  if (!entry.isSymbolicLink()) return entry.isDirectory()
  try {
    return statSync(join(parent, entry.name)).isDirectory()
  } catch {
    return false // The link leads nowhere.
  }
}
