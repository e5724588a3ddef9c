/**
 * Folders and projects that last as long as the test.
 *
 *     const project = await temporaryProject({ files: { 'src/index.ts': 'export {}\n' } })
 *     await project.write({ 'src/index.ts': 'export const answer = 42\n' })
 *     expect(await project.git('status', '--short')).toBe(' M src/index.ts')
 */
import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { atEnd } from './cleanup'
import { isPlain, writeRepository } from './repository'

/** File names, with forward slashes, and what is in them. */
type Files = Readonly<Record<string, string | Uint8Array>>

export type TemporaryProject = {
  readonly folder: string
  /** Writes files, and the folders they need. */
  readonly write: (files: Files) => Promise<void>
  /** Writes files and commits them, and nothing else that has changed. */
  readonly commit: (message: string, files: Files) => Promise<void>
  readonly read: (file: string) => Promise<string>
  /** Runs git in the project and gives what it printed, without the line end. */
  readonly git: (...args: readonly string[]) => Promise<string>
}

/** In one shell, because starting a program costs this process more than git needs for its work. */
const FIRST_COMMIT = `
git init --quiet --initial-branch=main &&
cat >> .git/config <<'END' &&
[user]
	name = Robin Tester
	email = robin@example.com
[maintenance]
	auto = false
END
git add --all &&
git commit --quiet --allow-empty --message 'First commit'`

/** An empty folder. */
export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(await realpath(tmpdir()), 'folder-'))
  // A program that was just told to end may still be writing here.
  atEnd(() => rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 }))
  return folder
}

export async function writeFiles(folder: string, files: Files): Promise<void> {
  for (const [file, content] of Object.entries(files)) {
    const path = join(folder, file)
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, content)
  }
}

/** A folder with files in it: a git repository with everything in one commit, unless `git` is false. */
export async function temporaryProject({
  files = { 'README.md': '# A project\n' },
  git = true,
}: { readonly files?: Files; readonly git?: boolean } = {}): Promise<TemporaryProject> {
  const folder = await temporaryFolder()
  const project: TemporaryProject = {
    folder,
    write: files => writeFiles(folder, files),
    commit: async (message, files) => {
      await project.write(files)
      const paths = Object.keys(files).map(path => `:(literal)${path}`)
      await project.git('add', '--force', '--', ...paths)
      await project.git('commit', '--quiet', '--message', message, '--', ...paths)
    },
    read: file => readFile(join(folder, file), 'utf8'),
    git: async (...args) => {
      // Where the app is just saving, git may have listed a temporary file that is gone by then. It has done nothing yet.
      const isGone = (error: unknown): boolean => /unable to stat '.*\.tmp'/.test(String(error))
      const run = (): Promise<{ readonly stdout: string }> =>
        promisify(execFile)('git', args, { cwd: folder, maxBuffer: 64 * 1024 * 1024 }).catch(
          (error: unknown) => (isGone(error) ? run() : Promise.reject(error)),
        )
      const { stdout } = await run()
      return stdout.replace(/\r?\n$/, '')
    },
  }
  await project.write(files)
  if (git && isPlain(Object.keys(files))) writeRepository(folder, files)
  else if (git) await promisify(execFile)('sh', ['-c', FIRST_COMMIT], { cwd: folder })
  return project
}
