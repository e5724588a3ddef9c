/** The channels of a project's working tree. */
import { omittedText } from '../../shared/git/largeFiles'
import { folderOf } from '../app/projects/projects'
import { officeOf, offices } from '../app/state'
import { replacedTexts } from '../files/project/ownTexts'
import {
  gitCommit,
  gitCommitStaged,
  gitDiscard,
  gitDiscardHunk,
  gitInit,
  gitStage,
  gitUnstage,
} from '../git/changes'
import { lockIndex } from '../git/checkouts/lock'
import { generateCommitMessage } from '../git/describe'
import { gitDiff, gitFileVersions } from '../git/fileDiff'
import { gitFetch, gitPush, gitSync } from '../git/remote'
import { gitStatus, projectEnv } from '../git/status'
import { handle } from './channels'

/**
 * Runs git in a project's folder, which is looked up from the id on each request. Staging,
 * unstaging, discarding whole paths and committing run inside lockIndex and use the folder it
 * hands them. Two helpers add a follow-up to a step: pushing has the office look at the origin,
 * and onPurpose reports replaced texts after a discard. Neither follow-up happens if its step
 * throws.
 */
export const registerGit = (): void => {
  handle('project:env', id => projectEnv(folderOf(id)))
  handle('git:init', async id => omittedText(await gitInit(folderOf(id))))
  handle('git:status', id => gitStatus(folderOf(id)))
  handle('git:diff', (id, file, staged, from) => gitDiff(folderOf(id), file, staged, from))
  // The versions around a turn come from the office, by the turn's id. Other modes are read from
  // the folder by git.
  handle('git:versions', (id, file, mode, from) =>
    mode.kind === 'turn'
      ? officeOf(id).turnVersions(mode.turnId, file)
      : gitFileVersions(folderOf(id), file, mode, from),
  )

  handle('git:stage', (id, paths) => lockIndex(folderOf(id), folder => gitStage(folder, paths)))
  handle('git:unstage', (id, paths) => lockIndex(folderOf(id), folder => gitUnstage(folder, paths)))
  handle('git:discard', (id, paths) =>
    onPurpose(id, () => lockIndex(folderOf(id), folder => gitDiscard(folder, paths))),
  )
  handle('git:discardHunk', (id, patch) => onPurpose(id, () => gitDiscardHunk(folderOf(id), patch)))

  // Without an open office there is no side question to pass, and the message is generated without
  // one.
  handle('git:generate', id => generateCommitMessage(folderOf(id), offices.get(id)?.sideQuestion()))
  handle('git:commit', (id, message) => lockIndex(folderOf(id), folder => gitCommit(folder, message)))
  handle('git:commitStaged', (id, message, meant) =>
    lockIndex(folderOf(id), folder => gitCommitStaged(folder, message, meant)),
  )

  // Push and sync may both send commits to the remote, so both go through pushing; a fetch sends
  // nothing and doesn't.
  handle('git:push', id => pushing(id, gitPush))
  handle('git:sync', id => pushing(id, gitSync))
  handle('git:fetch', id => gitFetch(folderOf(id)))
}

/** Where the person pushes to, the project's work may go by itself from then on. */
export const pushing = async (
  projectId: string,
  push: (folder: string) => Promise<string>,
): Promise<string> => {
  const said = await push(folderOf(projectId))
  // Awaited, so the caller gets git's words only after the office has looked at the origin.
  await offices.get(projectId)?.seeOrigin()
  return said
}

/** Notes and agents that the person has git set back here are as they want them. */
const onPurpose = async (projectId: string, step: () => Promise<void>): Promise<void> => {
  // Must finish first: replacedTexts is meant for the texts as they are after the discard.
  await step()
  replacedTexts(folderOf(projectId))
}
