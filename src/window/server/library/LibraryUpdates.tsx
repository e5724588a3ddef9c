import { useState } from 'react'
import type { Project } from '../../../shared/app/projects'
import { plural } from '../../../shared/basics/words'
import type { LibraryUpdate } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { atFirstUse } from '../../app/atFirstUse'
import { useLive } from '../../app/state/useLive'
import { Button } from '../../ui/buttons/Button'
import { useTeam } from '../useTeam'
import './library.css'

const LibraryUpdatesDialog = atFirstUse(
  async () => (await import('./LibraryUpdatesDialog')).LibraryUpdatesDialog,
)

const EVERY_MS = 300_000

/** Says that agents which came from the team's library have changed there. */
export const LibraryUpdates = ({ project }: { readonly project: Project }) => {
  const [open, setOpen] = useState(false)
  const [decided, setDecided] = useState<readonly LibraryUpdate[]>([])
  const [team] = useTeam()
  const { value, error, refresh } = useLive(
    api.libraryUpdates,
    team?.signedIn && project.share ? project.id : undefined,
    {
      everyMs: EVERY_MS,
      // What the person reads stays as it is.
      paused: open,
    },
  )
  const updates =
    error && !open ? [] : (value?.filter(update => !decided.some(done => isSame(done, update))) ?? [])
  // Later ones don't open it by themselves.
  if (open && !updates.length) setOpen(false)
  if (!updates.length) return null
  return (
    <>
      <Button
        kind="quiet"
        size="small"
        icon="reload"
        className="library-updates"
        tip="Agents you added from the team library have newer versions"
        onClick={() => setOpen(true)}
      >
        {plural(updates.length, 'library update')}
      </Button>
      {open && (
        <LibraryUpdatesDialog
          projectId={project.id}
          updates={updates}
          onDecided={update => setDecided(before => [...before, update])}
          onRefused={refresh}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}

/** The same version for the same agent; what was asked for before the answer may come after it. */
const isSame = (one: LibraryUpdate, other: LibraryUpdate): boolean =>
  one.agentId === other.agentId && one.updatedAt === other.updatedAt
