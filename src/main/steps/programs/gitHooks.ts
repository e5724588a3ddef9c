/** The hooks that a project brings for git, which runs them by itself. */
import { broughtHooks } from '../../files/gitSettings'
import { gitFolder, gitSubcommand } from '../commandLine/gitSubcommand'
import { resolvePath } from '../commandLine/paths'
import { MADE_IN_STEP, type StepFiles } from '../lineFiles'
import { listedHooks } from './hookLists'
import { langOfFile } from './languages'
import type { ProgramRef } from './programsOf'

/** Those that one call of git runs. */
export const gitHooks = (args: readonly string[], files: StepFiles): readonly ProgramRef[] => {
  const at = gitSubcommand(args)
  const names = HOOKS.find(([actions]) => actions.test(args[at] ?? ''))?.[1].split(' ')
  if (!names) return []
  files.allowance.spend('question', CALLS_TO_FIND)
  const given = args.slice(0, at)
  const brought = broughtHooks(gitFolder(given, files.folder))
  if (!brought) return []
  const { top: folder, folders } = brought
  // What lists hooks has put a program of its own in their place.
  const set = names.filter(name => brought.own.some(place => files.isFile(resolvePath(place, name))))
  const listed = set.flatMap(name =>
    listedHooks(name, folder, files).map(
      code => ({ label: `the “${name}” hook`, folder, isUnnamed: true, lang: 'sh', code }) as const,
    ),
  )
  const named = given.flatMap(arg => /^core\.hookspath=(.+)/is.exec(arg)?.[1] ?? [])
  const own = [...folders, ...named.map(path => resolvePath(folder, path))].flatMap(place =>
    names.flatMap((name): readonly ProgramRef[] => {
      const found = files.textOf(resolvePath(place, name))
      // What a pull may bring can't be told, and a step that writes a hook itself is asked about for that.
      if (!found || ('why' in found && found.why === MADE_IN_STEP)) return []
      const ref = { label: `the “${name}” hook`, folder, isUnnamed: true } as const
      if ('why' in found) return [{ ...ref, lang: 'other', unread: found.why }]
      return [{ ...ref, lang: langOfFile(name, found.text), code: found.text.replace(STARTS_HUSKY, '') }]
    }),
  )
  return [...own, ...listed]
}

const CALLS_TO_FIND = 8

const AT_COMMIT = 'prepare-commit-msg commit-msg post-commit'

const HOOKS: readonly (readonly [actions: RegExp, hooks: string])[] = [
  [/^commit$/, `pre-commit ${AT_COMMIT} post-rewrite`],
  [/^push$/, 'pre-push'],
  [/^(?:merge|pull)$/, `pre-merge-commit ${AT_COMMIT} post-merge`],
  [/^(?:checkout|switch|worktree)$/, 'post-checkout'],
  [/^(?:rebase|cherry-pick|revert|am)$/, `pre-rebase ${AT_COMMIT} post-checkout post-rewrite`],
]

/** The line with which its hooks began for years. */
const STARTS_HUSKY = /^\. "\$\(dirname (?:-- )?"\$0"\)\/_\/husky\.sh"$/m
