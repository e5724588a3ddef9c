import type { ReactNode } from 'react'
import type { ServiceRow } from '../../../shared/channels/connection'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import { Section } from '../../ui/Section'
import { ServiceRowView } from './ServiceRowView'
import type { Service } from './services'
import { SERVICES } from './services'
import type { Services } from './useServices'
import './Connection.css'
import './ConnectAI.css'

type ConnectAIProps = {
  readonly services: Services
  /** All of them, unless the screen is about one. */
  readonly shown?: readonly Service[]
  /** On a page of its own, whose main button is the page's. */
  readonly onPage?: boolean
  /** Stands beside "Check again". */
  readonly footer?: ReactNode
}

/** The AI services, each with the next step to get it connected. */
export const ConnectAI = ({ services, shown = SERVICES, onPage = false, footer }: ConnectAIProps) => (
  <div className="connect-ai">
    <div className={onPage ? 'services services-page card' : 'services'}>
      {shown.map(service => (
        <ServiceRowView key={service.id} {...{ service, services, onPage }} />
      ))}
    </div>
    {services.error && <Banner tone="danger">{services.error}</Banner>}
    {services.notInstalled && <ByHand row={services.notInstalled} />}
    <div className="connect-ai-foot">
      {footer}
      <CheckAgain services={services} />
    </div>
  </div>
)

/** The way on when the app can't install the program: in a terminal, the installer says what it lacks. */
const ByHand = ({ row }: { readonly row: ServiceRow }) => (
  <div className="connection-more">
    <Section title="Show the command" defaultOpen={false}>
      <div className="service-command">
        <code>{row.installCommand}</code>
        <p className="connection-hint">Run it in a terminal, then press Check again.</p>
      </div>
    </Section>
  </div>
)

/** For what the person did outside the app. */
export const CheckAgain = ({ services: { checking, check } }: { readonly services: Services }) => (
  <Button
    kind="quiet"
    size="small"
    icon="reload"
    className="connection-check"
    busy={checking}
    onClick={check}
  >
    Check again
  </Button>
)

/** For someone who has no plan to sign in with. */
export const NoPlanYet = () => (
  <p className="connection-hint">
    No plan yet?{' '}
    <a className="link" href="https://claude.com/pricing" target="_blank" rel="noreferrer">
      See Claude's plans
    </a>
  </p>
)
