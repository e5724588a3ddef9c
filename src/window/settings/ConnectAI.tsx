import type { ReactNode } from 'react'
import { Banner } from '../ui/Banner'
import { Button } from '../ui/Button'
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
  /** Stands beside "Check again". */
  readonly footer?: ReactNode
}

/** The AI services, each with the next step to get it connected. */
export const ConnectAI = ({ services, shown = SERVICES, footer }: ConnectAIProps) => (
  <div className="connect-ai">
    <div className="services">
      {shown.map(service => (
        <ServiceRowView key={service.id} {...{ service, services }} />
      ))}
    </div>
    {services.error && <Banner tone="danger">{services.error}</Banner>}
    <div className="connect-ai-foot">
      {footer}
      <CheckAgain services={services} />
    </div>
  </div>
)

/** For what the person did outside the app. */
export const CheckAgain = ({ services: { checking, check } }: { readonly services: Services }) => (
  <Button kind="quiet" size="small" className="connection-end" busy={checking} onClick={check}>
    Check again
  </Button>
)

/** For someone who has no plan to sign in with. */
export const NoPlanYet = ({ service: { name, plansPage } }: { readonly service: Service }) => (
  <p className="connection-hint">
    No plan yet?{' '}
    <a className="link" href={plansPage} target="_blank" rel="noreferrer">
      See {name}'s plans
    </a>
  </p>
)
