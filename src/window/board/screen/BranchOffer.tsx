/*
 * Shows a banner while the project's cards share one set of files and the offer hasn't been
 * answered. Either answer is written to the project settings together with branchOfferSeen, which
 * keeps the banner away from then on. If that fails, the banner returns with the error below it.
 */
import { useState } from 'react'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { api } from '../../app/state/api'
import { projectSettingsChanged } from '../../settings/useProjectSettings'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import { errorText } from '../../ui/format'

type BranchOfferProps = {
  readonly projectId: string
  readonly settings: ProjectSettings | undefined
}

/** Offers, once, to give each card a branch of its own. */
export const BranchOffer = ({ projectId, settings }: BranchOfferProps) => {
  // Hides the offer at the click, before the saved settings come back.
  const [isAnswered, setAnswered] = useState(false)
  const [problem, setProblem] = useState<string>()
  // Settings that are still undefined fail the isolation test too, so nothing flashes up before
  // they are known.
  if (isAnswered || settings?.isolation !== 'shared' || settings.branchOfferSeen) return null

  // "Not now" passes an empty change, which saves the settings as they are, but marked as seen.
  const answer = async (change: Partial<ProjectSettings>): Promise<void> => {
    setAnswered(true)
    try {
      // Settings are saved whole, so they are read anew: older ones would undo what was set since.
      const now = await api.getProjectSettings(projectId)
      await api.setProjectSettings(projectId, { ...now, ...change, branchOfferSeen: true })
      // Comes after the save, so that whoever reads the settings again finds the new ones.
      projectSettingsChanged(projectId)
    } catch (error) {
      setProblem(errorText(error))
      setAnswered(false)
    }
  }
  return (
    <div className="board-offer">
      <Banner
        actions={
          <>
            <Button kind="soft" size="small" onClick={() => void answer({ isolation: 'worktree' })}>
              Give each card its own branch
            </Button>
            <Button kind="quiet" size="small" onClick={() => void answer({})}>
              Not now
            </Button>
          </>
        }
      >
        Cards here all edit the same files, so cards running at once can break each other. Give each card its
        own branch? It lands when it's approved.
      </Banner>
      {problem && <Banner tone="danger">{problem}</Banner>}
    </div>
  )
}
