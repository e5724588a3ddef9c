/*
 * Shows the account side of the settings, depending on the team state: loading or an error, server
 * away, signed out, or the account with its teams. Every action here that changes the account or
 * its teams answers with a whole new team state, which goes through `onTeam` back into the hook at
 * the top and so picks the next screen. Invite codes are the exception: they live only in the
 * account's own state. Each screen has one busy state, which its buttons share, so one request
 * runs at a time.
 */
import type { ReactNode } from 'react'
import { useEffect, useState } from 'react'
import { outOfReachText } from '../../shared/server/noServer'
import type { Team, TeamState } from '../../shared/server/teamServer'
import { api } from '../app/state/api'
import { accountLine } from '../profile/person'
import { Chip } from '../ui/signs/Chip'
import { CopyButton } from '../ui/buttons/CopyButton'
import { takeLostFocus, useFocusBack } from '../ui/overlays/lostFocus'
import { TextField } from '../ui/fields/TextField'
import { AccountForm } from './AccountForm'
import { ActButton } from './ActButton'
import { useBusy } from './useBusy'
import { useTeam } from './useTeam'
import './account.css'

/** The person's account on the team server, and their teams. */
export const TeamSettings = () => {
  // The error matters only while there is no state at all; once one is known, it is shown instead.
  const [team, setTeam, error] = useTeam()
  if (!team)
    return error ? (
      <p className="field-problem" role="alert">
        {error}
      </p>
    ) : (
      <p className="muted">Loading…</p>
    )
  // Checked before the sign-in, so an unreachable server doesn't bring up a form that couldn't
  // reach it either.
  if (team.isAway) return <Away server={team.server} onTeam={setTeam} />
  if (!team.signedIn) return <AccountForm team={team} onTeam={setTeam} />
  // What one person did here is nothing to the next.
  return <Account key={team.userId} team={team} onTeam={setTeam} />
}

type AccountProps = { readonly team: TeamState; readonly onTeam: (team: TeamState) => void }

type AwayProps = Pick<TeamState, 'server'> & Pick<AccountProps, 'onTeam'>

/** Somebody is signed in here, and needn't do anything but wait. */
const Away = ({ server, onTeam }: AwayProps) => {
  // Held here and not in `SignOut`, because the note stands below the list while the button sits
  // in a row.
  const { busy, run, note } = useBusy()
  return (
    <div className="account">
      <ul className="account-rows">
        <li>
          <p className="account-words">
            {outOfReachText(server)} You stay signed in, and what you change is sent once it answers again.
          </p>
          <SignOut busy={busy} run={run} onTeam={onTeam} />
        </li>
      </ul>
      {note}
    </div>
  )
}

/**
 * Takes `busy` and `run` from the screen around it, which lets the button be locked together with
 * its neighbours. The note stays with that screen.
 */
type SignOutProps = Omit<ReturnType<typeof useBusy>, 'note'> & Pick<AccountProps, 'onTeam'>

/**
 * The answer to signing out is a team state like any other; handing it up is what takes the person
 * off this screen.
 */
const SignOut = ({ busy, run, onTeam }: SignOutProps) => (
  <ActButton busy={busy} doing="Signing out…" onAct={() => run(async () => onTeam(await api.teamSignOut()))}>
    Sign out
  </ActButton>
)

const INVITED = "Invite code created. Send it to a teammate; it's good for 14 days."

const Account = ({ team: { name, email, account, teams }, onTeam }: AccountProps) => {
  // Shared by signing out, inviting, creating and joining: while one of them runs the others are
  // disabled, and they write to the same note at the bottom.
  const { busy, run, note } = useBusy()
  /** By the team's id. */
  const [codes, setCodes] = useState<Readonly<Record<string, string>>>({})
  // Makes a code and keeps it under the team's id, which turns that team's button into the code.
  // The returned words become the note.
  const invite = (teamId: string): Promise<void> =>
    run(async () => {
      const code = await api.createInvite(teamId)
      // Builds on the latest codes, not on those from when the request began, so the codes of
      // other teams are kept.
      setCodes(before => ({ ...before, [teamId]: code }))
      return INVITED
    })
  return (
    <div className="account">
      <ul className="account-rows">
        <li>
          <div className="account-words">
            <span className="account-who">
              <Chip tone="ok">{name}</Chip>
              <span className="clip">{email}</span>
            </span>
            {account && <span className="clip muted">{accountLine(account)}</span>}
          </div>
          <SignOut busy={busy} run={run} onTeam={onTeam} />
        </li>
        {teams.map(team => (
          <TeamRow key={team.id} team={team} code={codes[team.id]}>
            <ActButton busy={busy} doing="Inviting…" onAct={() => invite(team.id)}>
              Invite
            </ActButton>
          </TeamRow>
        ))}
      </ul>
      <TeamForm
        label="New team name"
        button="Create team"
        doing="Creating…"
        busy={busy}
        onSend={text => run(async () => onTeam(await api.createTeam(text.trim())), 'Team created.')}
      />
      <TeamForm
        label="Invite code from a teammate"
        button="Join team"
        doing="Joining…"
        busy={busy}
        isCode
        onSend={text => run(async () => onTeam(await api.acceptInvite(text)), 'Joined.')}
      />
      {note}
    </div>
  )
}

/**
 * The row knows nothing about requests. It gets the finished code, or the button that makes one,
 * and chooses between them.
 */
type TeamRowProps = {
  readonly team: Team
  /** The invite code made for it. */
  readonly code: string | undefined
  /** Makes one. */
  readonly children: ReactNode
}

/**
 * In milliseconds.
 */
const COPIED_MS = 1500

/**
 * A code takes the place of the button, so there is one or the other. Without a code, only an
 * owner or admin sees the button; for other roles the row ends after the name and plan.
 */
const TeamRow = ({ team: { name, role, plan }, code, children }: TeamRowProps) => (
  <li>
    <div className="account-words">
      <span className="clip">{name}</span>
      <span className="clip muted">
        {role} · {plan}
      </span>
    </div>
    {code ? (
      <CopyButton
        ref={takeLostFocus}
        className="account-code"
        tip="Copy the invite code"
        text={code}
        copiedMs={COPIED_MS}
      >
        {code}
      </CopyButton>
    ) : (
      ['owner', 'admin'].includes(role) && children
    )}
  </li>
)

type TeamFormProps = {
  readonly label: string
  readonly button: string
  readonly doing: string
  readonly busy: boolean
  /**
   * Changes only the look of the field; the text is handled the same way.
   */
  readonly isCode?: boolean
  /**
   * Gets the text as typed, so trimming is up to the caller, as it is done for a team's name. The
   * field is emptied once the promise resolves, so a failure has to be dealt with inside it and
   * not thrown.
   */
  readonly onSend: (text: string) => Promise<void>
}

/** One line that makes the person part of a team. It is empty again after every attempt. */
const TeamForm = ({ label, button, doing, busy, isCode = false, onSend }: TeamFormProps) => {
  const [text, setText] = useState('')
  // Told when the form is busy, so that the field can have the focus back after a request.
  const field = useFocusBack<HTMLInputElement>(busy)
  // From the form that signed the person in.
  useEffect(() => takeLostFocus(field.current), [field])
  // Waits before it empties the field, so the words stay visible while the request runs.
  const send = async (): Promise<void> => {
    await onSend(text)
    setText('')
  }
  // The browser's own submit would load the page anew. The button does the sending, and Enter
  // reaches it because it is the form's submit button.
  return (
    <form className="account-line" onSubmit={event => event.preventDefault()}>
      <TextField
        ref={field}
        className={isCode ? 'account-code' : undefined}
        aria-label={label}
        placeholder={label}
        autoComplete="off"
        spellCheck={false}
        value={text}
        onChange={setText}
      />
      <ActButton type="submit" busy={busy} disabled={!text.trim()} doing={doing} onAct={send}>
        {button}
      </ActButton>
    </form>
  )
}
