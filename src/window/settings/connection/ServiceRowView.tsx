import { percentLeft, shownWindows, windowName } from '../../../shared/accounts/planLeft'
import { isReady } from '../../../shared/accounts/services'
import { SYSTEM } from '../../../shared/app/systemWords'
import { dotted } from '../../../shared/basics/words'
import type { ServiceRow, ServiceState } from '../../../shared/channels/connection'
import { useView } from '../../app/view'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import { Icon } from '../../ui/signs/Icon'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { Spinner } from '../../ui/signs/Spinner'
import type { Service } from './services'
import { SignInPanel } from './SignInPanel'
import type { Services } from './useServices'

type ServiceProps = {
  readonly service: Service
  readonly services: Services
  /** The page has a main button of its own. */
  readonly onPage: boolean
}

const STATE_WORDS: Readonly<Record<Exclude<ServiceState, 'connected'>, string>> = {
  notInstalled: 'Not installed',
  outdated: 'Needs an update',
  signedOut: 'Signed out',
  problem: 'Problem',
}

/** Where one AI service stands, with the one step that brings it closer to being connected. */
export const ServiceRowView = ({ service, services, onPage }: ServiceProps) => {
  const { rows, checking, doing, signingIn } = services
  const advanced = useView() === 'developer'
  const known = rows?.find(({ id }) => id === service.id)
  // While it is checked again, only a connection still counts.
  const row = checking && known?.state !== 'connected' ? undefined : known
  const link = signingIn?.id === service.id ? signingIn.link : undefined
  const installing = doing?.id === service.id && doing.what === 'install'
  return (
    <section className="service" aria-label={service.name}>
      <div className="service-head">
        <div aria-live="polite">
          <h3>{service.name}</h3>
          <p className="connection-hint">{lineOf(service, row, advanced)}</p>
        </div>
        {checking && !row && (
          <p className="service-state">
            <Spinner /> Checking…
          </p>
        )}
        {row?.state === 'connected' && (
          <p className="service-state service-connected">
            <Icon name="check" size={14} />
            {advanced ? `Connected · ${row.plan || 'plan'}` : 'Connected'}
          </p>
        )}
        {row && !link && <NextStep {...{ row, services, onPage }} />}
      </div>
      {row?.agentsNeed && <Banner tone="warn">{row.agentsNeed}</Banner>}
      {installing && (
        <p className="connection-hint">
          Setting up {service.name} on this {SYSTEM.computer} with {service.maker}'s own installer. This can
          take a minute.
        </p>
      )}
      {link && <SignInPanel key={link.url} {...{ service, link, services }} />}
    </section>
  )
}

const lineOf = ({ plans }: Service, row: ServiceRow | undefined, advanced: boolean): string => {
  if (!row) return plans
  if (row.state === 'connected') return dotted(row.detail, ...limitsOf(row)) || (advanced ? plans : '')
  return `${STATE_WORDS[row.state]} · ${row.message ?? plans}`
}

const limitsOf = ({ limits = [] }: ServiceRow): readonly string[] =>
  shownWindows(limits).map(window => `${windowName(window)} ${percentLeft(window)}% left`)

/** One button for all steps, so that it keeps the focus from each to the next. */
const NextStep = ({
  row,
  services,
  onPage,
}: Omit<ServiceProps, 'service'> & { readonly row: ServiceRow }) => {
  const { doing, inHand, signingIn } = services
  const step = stepOf(row, services)
  if (!step) return null
  const isConnected = row.state === 'connected'
  const mine = doing?.id === row.id ? doing : undefined
  return (
    <Button
      // The focus goes to what the person does next, which is never signing out.
      ref={inHand === row.id && !isConnected ? takeLostFocus : undefined}
      kind={!onPage && (services.rows?.some(isReady) || isConnected) ? 'secondary' : 'soft'}
      className="num"
      busy={mine !== undefined}
      disabled={!mine && (doing !== undefined || signingIn !== undefined)}
      onClick={() => step.take(row.id)}
    >
      {mine ? doingWords(mine) : step.words}
    </Button>
  )
}

const stepOf = ({ id, state, version }: ServiceRow, { install, update, signIn, signOut, retry }: Services) =>
  ({
    notInstalled: { words: 'Install', take: install },
    outdated: { words: 'Update', take: update },
    signedOut: { words: 'Sign in', take: signIn },
    // A program that can't even tell its version won't do better when it is asked again.
    problem: version ? { words: 'Try again', take: retry } : { words: 'Reinstall', take: install },
    // The others share their sign-in with programs of the person's own.
    connected: id === 'google' ? { words: 'Sign out', take: signOut } : undefined,
  })[state]

const doingWords = (doing: NonNullable<Services['doing']>): string => {
  if (doing.what === 'install') return `Installing… ${doing.seconds}s`
  return { update: 'Updating…', signIn: 'Starting…', signOut: 'Signing out…' }[doing.what]
}
