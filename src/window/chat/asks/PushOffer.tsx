import type { OfficeAction } from '../../../shared/channels/actions'
import type { PushOfferMessage } from '../../../shared/chat/chat'
import { useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import './PermissionCard.css'

type PushOfferProps = {
  readonly msg: PushOfferMessage
  readonly act: (action: OfficeAction) => void
}

/** Whether finished work leaves this computer. Until there is an answer, nothing does. */
export const PushOffer = ({ msg: { id, place, resolved }, act }: PushOfferProps) => {
  const { question, about, yes, sent, after } = WORDS[useView()]
  const decide = (push: boolean): void => act({ type: 'push_offer_decide', messageId: id, push })
  return (
    <section className="card ask" aria-label="Where finished work goes">
      <p className="read">{question(place)}</p>
      {!resolved && (
        <>
          <p className="muted">{about}</p>
          <div className="ask-answers">
            <Button kind="primary" onClick={() => decide(true)}>
              {yes}
            </Button>
            <Button kind="secondary" onClick={() => decide(false)}>
              Keep it on this computer
            </Button>
          </div>
        </>
      )}
      {resolved === 'pushed' && <p className="muted">{sent}</p>}
      {resolved === 'kept' && (
        <p className="muted">
          Kept on this computer.{' '}
          <Button kind="link" onClick={() => decide(true)}>
            {after}
          </Button>
        </p>
      )}
    </section>
  )
}

const WORDS = {
  developer: {
    question: (place: string) => `Push finished work to ${place}?`,
    about: 'Nothing has been pushed there from this computer yet, and nothing is until you answer.',
    yes: 'Push it there',
    sent: 'Finished work is pushed there.',
    after: 'Push it there after all',
  },
  simple: {
    question: (place: string) => `Send finished work to ${place}, too?`,
    about:
      'This project came from there, and whoever else uses it would get the work. Until you answer, it stays here.',
    yes: 'Send it there',
    sent: 'Finished work is sent there, too.',
    after: 'Send it there after all',
  },
} as const
