import { useContext } from 'react'
import { atFirstUse } from '../../app/atFirstUse'
import { Button } from '../../ui/buttons/Button'
import { Path } from '../../ui/Path'
import { FileLinkContext } from '../files/fileLinks'
import { fromProject, wayDown } from '../files/wayDown'
import { useSplit, useWrap } from './editorChoices'
import { LayoutSwitch, useSplitRoom } from './LayoutSwitch'

const DiffArea = atFirstUse(
  async () => (await import('./DiffArea')).DiffArea,
  <p className="ed-note">Loading…</p>,
)

type DiffTabProps = {
  readonly projectId: string
  /** From the repository's top. */
  readonly path: string
  readonly from: string | undefined
  readonly staged: boolean
  readonly nonce: number
}

/** A changed file: what it was, and what it is. */
export const DiffTab = ({ projectId, path, from, staged, nonce }: DiffTabProps) => {
  const { open } = useContext(FileLinkContext)
  const [split, setSplit] = useSplit()
  const [wrap] = useWrap()
  const { ref, hasRoom } = useSplitRoom()
  const openFile = async (): Promise<void> => open?.(fromProject(path, await wayDown(projectId)))
  return (
    <>
      <header ref={ref} className="ed-bar">
        <Path path={path} mono />
        <span className="muted clip">{staged ? 'Staged' : 'Working tree'}</span>
        <LayoutSwitch edged one="Inline" split={split} hasRoom={hasRoom} onChange={setSplit} />
        <Button tip="Open the file itself" onClick={() => void openFile()}>
          Open file
        </Button>
      </header>
      <DiffArea
        key={nonce}
        follows
        {...{ projectId, path, from, split, wrap }}
        mode={staged ? STAGED : WORKING}
      />
    </>
  )
}

const STAGED = { kind: 'staged' } as const
const WORKING = { kind: 'working' } as const
