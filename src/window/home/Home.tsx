import type { ReactNode } from 'react'
import { useEffect, useState } from 'react'
import type { Bridge } from '../../bridge'
import type { ConnectionStatus } from '../../shared/accounts/connection'
import { isConnected } from '../../shared/accounts/connection'
import type { Project } from '../../shared/app/projects'
import { isTime } from '../../shared/basics/shapes'
import { recallJson, remember, storageKey } from '../app/state/local'
import type { AppState } from '../app/state/officeState'
import { useStable } from '../app/state/stable'
import { readMap } from '../app/state/storedMap'
import { useView } from '../app/view'
import { ConnectionChip } from '../settings/connection/ConnectionChip'
import { useAttempt } from '../settings/useAttempt'
import { Banner } from '../ui/Banner'
import { Button } from '../ui/buttons/Button'
import { classes } from '../ui/classes'
import { Businesses } from './businesses/Businesses'
import type { OpenSettings } from './ProjectActions'
import { ProjectDialogs } from './ProjectActions'
import { Projects } from './Projects'
import { inHomeOrder, withNewlyKnown } from './summary'
import './Home.css'

/** Where the cards of projects stand that aren't known yet at a start. */
const LAST_ACTIVE = storageKey('lastActive')

type HomeProps = {
  readonly projects: readonly Project[]
  readonly offices: AppState['offices']
  /** Some projects are still to come. Until then they show only what their list says. */
  readonly isPart: boolean
  readonly act: Bridge['act']
  readonly onOpen: (projectId: string) => void
  /** Opens a business where one thing that needs the owner shows, or its manager's plan. */
  readonly onOpenNeed: (projectId: string, needId?: string) => void
  /** Begins a new project, in the Focused view a business of a kind. */
  readonly onNew: (kind?: string) => void
  /** Makes a project to look around in, and opens it. */
  readonly onSample: () => Promise<void>
  readonly onPin: (projectId: string, pinned: boolean) => void
  readonly connection: ConnectionStatus | undefined
  readonly onConnection: () => void
  /** The person's name, once it is known. */
  readonly me: string | undefined
  /** The person's menu. */
  readonly profile: ReactNode
}

/** All projects with how they stand, and the way to a new one. */
export const Home = (props: HomeProps) => {
  const { offices, isPart, connection, onConnection, onSample } = props
  const focused = useView() === 'simple'
  const { running, note, attempt } = useAttempt()
  const [settings, setSettings] = useState<OpenSettings>()
  // Cards that changed places while the page is open would get away from the pointer.
  const [opened, setOpened] = useState(() => {
    const known = withNewlyKnown({}, offices)
    return isPart ? { ...readMap(recallJson(LAST_ACTIVE), isTime), ...known } : known
  })
  const lastActive = withNewlyKnown(opened, offices)
  if (lastActive !== opened) setOpened(lastActive)
  useEffect(() => {
    if (!isPart) remember(LAST_ACTIVE, JSON.stringify(lastActive))
  }, [isPart, lastActive])
  const shared = {
    projects: inHomeOrder(props.projects, lastActive),
    offices,
    isPart,
    onOpen: useStable(props.onOpen),
    onSettings: useStable((project: Project) => setSettings({ project })),
  }
  const onOpenNeed = useStable(props.onOpenNeed)
  const onPin = useStable(props.onPin)
  const onNew = useStable(props.onNew)
  const onNewProject = useStable(() => props.onNew())
  const corner = <ConnectionChip connection={connection} onClick={onConnection} />
  return (
    <main className={classes('home', focused && 'home-focused')}>
      <div className="home-scroll">
        <div className="home-column">
          {connection && !isConnected(connection) && <ConnectBanner onConnect={onConnection} />}
          {note && <Banner tone="danger">{note.text}</Banner>}
          {focused && props.projects.length > 0 ? (
            <Businesses
              {...shared}
              onOpenNeed={onOpenNeed}
              me={props.me}
              act={props.act}
              onNew={onNew}
              corner={<div className="home-corner">{corner}</div>}
            />
          ) : (
            <Projects
              {...shared}
              onNew={onNewProject}
              onSample={() => void attempt('Making the sample…', onSample)}
              isMakingSample={running !== undefined}
              onPin={onPin}
              corner={corner}
            />
          )}
        </div>
      </div>
      <footer className="card home-profile">{props.profile}</footer>
      {settings && (
        <ProjectDialogs
          {...settings}
          offices={offices}
          act={props.act}
          onClose={() => setSettings(undefined)}
          onEditAgent={agentId => setSettings({ ...settings, agentId })}
        />
      )}
    </main>
  )
}

const CONNECT = {
  simple: {
    label: 'Connect your AI plan to get started',
    hint: 'Sign in with the Claude, ChatGPT or Google plan you already pay for.',
  },
  developer: {
    label: 'Connect to Claude to get started',
    hint: 'Sign in with your Claude account, or use an API key or a cloud provider.',
  },
} as const

const ConnectBanner = ({ onConnect }: { readonly onConnect: () => void }) => {
  const { label, hint } = CONNECT[useView()]
  return (
    <Banner actions={<Button onClick={onConnect}>Connect</Button>}>
      <strong>{label}</strong>
      <br />
      {hint}
    </Banner>
  )
}
