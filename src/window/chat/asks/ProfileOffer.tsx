import type { OfficeAction } from '../../../shared/channels/actions'
import type { ProfileField, ProfileOfferMessage } from '../../../shared/chat/chat'
import { quoted } from '../../../shared/basics/words'
import { useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import './PermissionCard.css'

type ProfileOfferProps = {
  readonly msg: ProfileOfferMessage
  readonly agentId: string
  readonly act: (action: OfficeAction) => void
}

const PLACES: Readonly<Partial<Record<ProfileField, string>>> = {
  role: 'your role',
  expertise: 'what you know',
  preferences: 'how you like answers',
}

/** Who will hear it, before a client's secret gets to another client's agents, and where it is then. */
const WORDS = {
  developer: {
    about: 'Agents hear it whenever you talk to them, in every project.',
    saved: 'Saved to About me.',
  },
  simple: {
    about: 'Your teams hear it whenever you talk to them, in every business.',
    saved: 'Saved to You, in Settings.',
  },
} as const

/** Something the person said, for their profile. Nothing is kept without their Save. */
export const ProfileOffer = ({ msg, agentId, act }: ProfileOfferProps) => {
  const { about, saved } = WORDS[useView()]
  const question = `Save ${quoted(msg.value)} to ${PLACES[msg.field] ?? 'your profile'}?`
  const decide = (save: boolean): void =>
    act({ type: 'profile_offer_decide', agentId, messageId: msg.id, save })
  return (
    <section className="card ask" aria-label="For your profile">
      <p className="read">{question}</p>
      {msg.resolved ? (
        <p className="muted">{msg.resolved === 'saved' ? saved : 'Not saved.'}</p>
      ) : (
        <>
          <p className="muted">{about}</p>
          <div className="ask-answers">
            <Button kind="primary" onClick={() => decide(true)}>
              Save
            </Button>
            <Button kind="quiet" onClick={() => decide(false)}>
              Not now
            </Button>
          </div>
        </>
      )}
    </section>
  )
}
