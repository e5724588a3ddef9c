/**
 * The system's dialogs for a folder, a file to open and a place to save. A browser never tells its page where
 * these lie, so a program that comes with the desktop asks; where there is none, the page does (`pageDialog.ts`).
 */
import { execFile } from 'node:child_process'
import { join, resolve } from 'node:path'
import { assertNever } from '../shared/basics/assertNever'
import type { PathQuestion } from '../shared/channels/desktop'
import { homeFolder } from './folders'

/** Gives null when the person chooses nothing, and nothing when this system has no such dialog. */
export const pickInSystemDialog = async (question: PathQuestion): Promise<string | null | undefined> => {
  for (const program of dialogPrograms(question)) {
    const chosen = await run(program)
    if (chosen !== undefined) return chosen ? resolve(chosen) : null
  }
  return undefined
}

/** A program that shows the dialog and prints the chosen path. */
type DialogProgram = {
  readonly file: string
  readonly args: readonly string[]
  readonly env?: NodeJS.ProcessEnv
  /** The exit code by which it says that the person chose nothing; without one it prints nothing then. */
  readonly cancelled?: number
}

/** The programs to try, in order. Titles and names are always values of their own, never part of a script. */
export const dialogPrograms = (
  question: PathQuestion,
  platform = process.platform,
): readonly DialogProgram[] => {
  if (platform === 'darwin') return [onMacOs(question)]
  if (platform === 'win32') return [onWindows(question)]
  const title = `--title=${question.title}`
  return [
    { file: 'zenity', args: ['--file-selection', title, ...forZenity(question)], cancelled: 1 },
    { file: 'kdialog', args: [title, ...forKdialog(question)], cancelled: 1 },
  ]
}

const forZenity = (question: PathQuestion): readonly string[] => {
  if (question.kind === 'folder') return ['--directory']
  const { type } = question
  const filter = type ? [`--file-filter=${type.name} | *.${type.extension}`] : []
  if (question.kind === 'open') return filter
  return ['--save', '--confirm-overwrite', `--filename=${join(question.folder, question.name)}`, ...filter]
}

const forKdialog = (question: PathQuestion): readonly string[] => {
  if (question.kind === 'folder') return ['--getexistingdirectory']
  const { type } = question
  const filter = type ? [`${type.name} (*.${type.extension})`] : []
  if (question.kind === 'open') return ['--getopenfilename', '.', ...filter]
  return ['--getsavefilename', join(question.folder, question.name), ...filter]
}

/** The buttons read "Choose" and "Save" by themselves. */
const onMacOs = (question: PathQuestion): DialogProgram => {
  const asking = (choose: string, ...values: readonly string[]): DialogProgram => ({
    file: 'osascript',
    args: ['-e', appleScript(choose), '--', question.title, ...values],
  })
  switch (question.kind) {
    case 'folder':
      return asking('folder')
    case 'open':
      return question.type ? asking('file of type {item 2 of argv}', question.type.extension) : asking('file')
    case 'save':
      return asking(
        'file name default name (item 2 of argv) default location (POSIX file (item 3 of argv) as alias)',
        question.name,
        question.folder,
      )
    default:
      return assertNever(question)
  }
}

const appleScript = (choose: string): string => `
on run argv
  try
    activate
    return POSIX path of (choose ${choose} with prompt (item 1 of argv))
  on error number -128
    return ""
  end try
end run`

const onWindows = (question: PathQuestion): DialogProgram => {
  const type = question.kind === 'folder' ? undefined : question.type
  return {
    file: 'powershell.exe',
    args: ['-NoProfile', '-STA', '-Command', powerShellScript(WINDOWS_DIALOGS[question.kind])],
    env: {
      DIALOG_TITLE: question.title,
      DIALOG_FILTER: type ? `${type.name}|*.${type.extension}` : '',
      ...(question.kind === 'save' && { DIALOG_FOLDER: question.folder, DIALOG_NAME: question.name }),
    },
  }
}

const OF_FILES = 'Title = $env:DIALOG_TITLE; Filter = "$env:DIALOG_FILTER"'

const WINDOWS_DIALOGS = {
  folder: { form: 'FolderBrowserDialog', given: 'Description = $env:DIALOG_TITLE', answer: 'SelectedPath' },
  open: { form: 'OpenFileDialog', given: OF_FILES, answer: 'FileName' },
  save: {
    form: 'SaveFileDialog',
    given: `${OF_FILES}; InitialDirectory = $env:DIALOG_FOLDER; FileName = $env:DIALOG_NAME`,
    answer: 'FileName',
  },
}

/**
 * Windows hides the first window of a program that is started without a console. An empty one takes that place;
 * it also keeps the dialog in front.
 */
const powerShellScript = ({ form, given, answer }: (typeof WINDOWS_DIALOGS)['folder']): string => `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true; ShowInTaskbar = $false; Opacity = 0 }
$owner.Show()
$dialog = New-Object Windows.Forms.${form} -Property @{ ${given} }
if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::Out.Write($dialog.${answer}) }`

/** Gives what the person chose, "" when that is nothing, or undefined when the program couldn't ask. */
const run = ({ file, args, env, cancelled }: DialogProgram): Promise<string | undefined> =>
  new Promise(answer => {
    // The dialogs of Linux begin in the folder where they are started.
    const options = { cwd: homeFolder(), env: { ...process.env, ...env }, windowsHide: true }
    const dialog = execFile(file, args, options, (error, printed) => {
      process.off('exit', close)
      if (!error) return answer(printed.replace(/\r?\n$/, ''))
      if (error.code === cancelled) return answer('')
      if (error.code !== 'ENOENT') console.error("Couldn't show the system's dialog", error)
      answer(undefined)
    })
    // It would stay open without the app.
    const close = (): void => void dialog.kill()
    process.once('exit', close)
  })
