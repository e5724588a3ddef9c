/*
 * Asks where else a file has a version, and tells the person in a banner with a button that leads
 * to its changes. The hook does the asking and gives nothing while there is no answer for the
 * path. The banner takes what the hook found and words it by the view: the simple one never
 * mentions branches.
 */
import { useContext } from 'react'
import type { FileElsewhere } from '../../../shared/channels/files'
import { branchLabel } from '../../../shared/git/branches'
import { useAppEvent } from '../../app/appEvents'
import { api } from '../../app/state/api'
import { useStable } from '../../app/state/stable'
import { useLive } from '../../app/state/useLive'
import { useView } from '../../app/view'
import { visibleText } from '../../markdown/visibleText'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import { FileLinkContext } from './fileLinks'

/** Where an agent's version of a file is, when it isn't the one in the project's folder. */
export const useOtherVersion = (
  projectId: string,
  path: string,
  /** Whenever this changes, the file was opened again. */
  renewal = 0,
): FileElsewhere | undefined => {
  // The answer carries the path it was asked for, so that it can be told from one for another
  // file.
  const ask = useStable(async (id: string) => ({ path, other: await api.fileElsewhere(id, path) }))
  const { value, refresh } = useLive(ask, projectId, { renewal })
  // A change in the repository can bring such a version about or do away with it, so the question
  // is put again.
  useAppEvent('app:repo-changed', () => void refresh())
  // After a switch to another file the value may still be the former file's, and showing it would
  // put the wrong banner over this one.
  return value?.path === path ? value.other : undefined
}

/** Says so, and leads there. */
export const OtherVersion = ({ other }: { readonly other: FileElsewhere }) => {
  const { review } = useContext(FileLinkContext)
  const view = useView()
  const { branch, base, cardTitle } = other
  // Without a card the path serves as the title of the review.
  const title = cardTitle === undefined ? other.path : visibleText(cardTitle)
  return (
    <Banner
      actions={
        review && (
          <Button onClick={() => review({ kind: 'branch', base, head: branch, title }, other.path)}>
            {view === 'simple' ? 'See what changed' : 'Review changes'}
          </Button>
        )
      }
    >
      {view === 'simple' ? plainWords(other) : wordsFor(other, branchLabel(view, branch, { work: branch }))}
    </Banner>
  )
}

/** For an owner, who knows of no branches. */
const plainWords = ({ cardTitle, isNew }: FileElsewhere): string => {
  const whose = cardTitle === undefined ? '' : ` from “${visibleText(cardTitle)}”`
  return isNew
    ? `This file${whose} isn't in your folder yet.`
    : `There are changes${whose} to this file that aren't in your folder yet.`
}

/**
 * The branch is named only where no card is known; a card's title says more.
 */
const wordsFor = ({ cardTitle, isNew }: FileElsewhere, branch: string): string => {
  if (cardTitle !== undefined) {
    const card = `“${visibleText(cardTitle)}”`
    return isNew
      ? `${card} has this file on its own branch.`
      : `${card} has changed this file on its own branch.`
  }
  return isNew
    ? `This file is on ${branch}, and the project's folder is on another branch.`
    : `${branch} has changes to this file that the project's folder doesn't have.`
}
