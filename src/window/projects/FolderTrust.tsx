import { useState } from 'react'
import type { Project } from '../../shared/app/projects'
import type { OfficeAction } from '../../shared/channels/actions'
import type { FolderTrust } from '../../shared/channels/officeEvents'
import { plainPower } from '../../shared/focused/plainSteps'
import { useAppEvent } from '../app/appEvents'
import { useView } from '../app/view'
import { Button } from '../ui/buttons/Button'
import { Dialog } from '../ui/overlays/Dialog'
import './FolderTrust.css'

type FolderTrustProps = {
  readonly project: Project
  /** What the folder brings; absent once the person trusts it. */
  readonly trust: FolderTrust | undefined
  readonly act: (action: OfficeAction) => void
  /** It waits until the person asks for it. */
  readonly quiet?: boolean
}

/**
 * Asks whether the commands and permissions that a project's folder brings may count: when the project is first
 * opened, and again when the person asks for it. Closed without an answer, it asks at the next start.
 */
export const FolderTrustQuestion = ({ project, trust, act, quiet = false }: FolderTrustProps) => {
  const view = useView()
  const [asked, setAsked] = useState(quiet ? false : undefined)
  useAppEvent('app:trust-folder', () => setAsked(true))
  if (!trust || !(asked ?? !trust.declined)) return null
  const answer = (trusted: boolean): void => {
    setAsked(false)
    act({ type: 'trust_folder', trusted })
  }
  return (
    <Dialog
      title="Does this folder come from someone you trust?"
      text={`“${project.name}” brings programs or settings that run commands on this computer or let agents do things without asking. They count only once you trust the folder.`}
      width={520}
      onClose={() => setAsked(false)}
      foot={
        <>
          <Button data-autofocus onClick={() => answer(false)}>
            Go on without them
          </Button>
          <Button kind="primary" onClick={() => answer(true)}>
            Trust this folder
          </Button>
        </>
      }
    >
      <ul className="folder-trust read">
        {trust.brings.map(line => (
          <li key={line}>{view === 'simple' ? plainPower(line) : line}</li>
        ))}
      </ul>
    </Dialog>
  )
}
