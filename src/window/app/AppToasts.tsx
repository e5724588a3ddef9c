import { useEffect, useState } from 'react'
import { Avatar } from '../agents/Avatar'
import { Button } from '../ui/buttons/Button'
import { Toast, Toasts } from '../ui/overlays/Toast'
import { api } from './state/api'
import { useAppEvent } from './appEvents'
import type { Frame } from './useFrame'
import { useAttention } from './places/useAttention'

/** What the App says in the corner of the window: who wants attention, and what failed. */
export const AppToasts = ({ frame }: { readonly frame: Frame }) => {
  const { held, fading, openHeld, dropHeld } = useAttention(frame)
  const [signInError, closeSignInError] = useSignInError()
  const [seen, setSeen] = useState<readonly string[]>([])
  // Each stays until it was read: it may hold the person's own words, which are kept nowhere else.
  const [refusals, setRefusals] = useState<readonly string[]>([])
  const drop = (text: string): void => setRefusals(all => all.filter(each => each !== text))
  useAppEvent('app:refused', text => setRefusals(all => [...all.filter(each => each !== text), text]))
  const { projects, offices, problems = [] } = frame.state
  const unseen = problems.filter(problem => !seen.includes(problem))
  const project = projects.find(({ id }) => id === held?.projectId)
  const agent = project && offices[project.id]?.agents.find(({ id }) => id === held?.agentId)
  if (!agent && !signInError && !refusals.length && !unseen.length) return null
  return (
    <Toasts makeRoom>
      {agent && (
        <Toast className={fading ? 'toast-fading' : undefined}>
          <Avatar agent={agent} size={20} />
          <span>
            <strong>{agent.name}</strong> in {project?.name} wants your attention.
          </span>
          <Button kind="primary" size="small" onClick={openHeld}>
            Open
          </Button>
          <Button kind="quiet" size="small" onClick={dropHeld}>
            Later
          </Button>
        </Toast>
      )}
      {signInError && (
        <Problem text={`Couldn't finish signing in: ${signInError}`} onSeen={closeSignInError} />
      )}
      {refusals.map(text => (
        <Problem key={text} text={text} onSeen={() => drop(text)} />
      ))}
      {unseen.map(problem => (
        <Problem key={problem} text={problem} onSeen={() => setSeen([...seen, problem])} />
      ))}
    </Toasts>
  )
}

const Problem = ({ text, onSeen }: { readonly text: string; readonly onSeen: () => void }) => (
  <Toast alert icon="error">
    <span>{text}</span>
    <Button size="small" onClick={onSeen}>
      OK
    </Button>
  </Toast>
)

/** Why the person couldn't be signed in to their team; also from before the window listened. */
const useSignInError = (): readonly [error: string | undefined, close: () => void] => {
  const [error, setError] = useState<string>()
  useEffect(() => {
    void takeError().then(message => message && setError(message))
    return api.onTeamAuthError(setError)
  }, [])
  const close = (): void => {
    setError(undefined)
    void takeError()
  }
  return [error, close]
}

/** The engine forgets it then. One that can't be read is no reason to bother anyone. */
const takeError = (): Promise<string | undefined> => api.takeTeamAuthError().catch(() => undefined)
