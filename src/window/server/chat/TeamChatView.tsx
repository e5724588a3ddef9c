/*
 * Shows the chat of the team that a project is shared with, or a hint to share it. The inner
 * component holds the state for the whole view (chosen channel, sought message, open drive, last
 * error) and hands the setters down. Which channel shows is worked out at each draw from the
 * loaded list, and a drive takes its place while its grant exists. A request from elsewhere comes
 * as a focus with a nonce. The key on the inner component drops all its state when project, team
 * or remote project changes.
 */
import { useEffect, useState } from 'react'
import type { Project, ProjectShare } from '../../../shared/app/projects'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { PrSummary } from '../../../shared/channels/github'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { useStable } from '../../app/state/stable'
import { useAnswer } from '../../app/state/useAnswer'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Empty } from '../../ui/Empty'
import { errorText } from '../../ui/format'
import { LoadingLine } from '../../ui/signs/Loading'
import { CodriveList } from '../codrive/CodriveList'
import { DriveView } from '../codrive/DriveView'
import { useGrants } from '../codrive/useGrants'
import { useKnownTeam } from '../useTeam'
import { ChannelList } from './ChannelList'
import type { ChatLinksTo } from './ChatMarkdown'
import { Talk } from './Talk'
import { setViewing } from './unread'
import { useChannels } from './useChannels'
import './TeamChatView.css'

/**
 * The two ids are left out because they are found here, from `project` and from the known team.
 */
type TeamChatViewProps = Omit<ChatLinksTo, 'projectId' | 'userId'> & {
  readonly project: Project
  readonly office: OfficeState
  readonly focusChannel: ChannelFocus | undefined
}

/** What was asked for from elsewhere. A new nonce asks for the same again. */
type ChannelFocus = { readonly channelId?: string; readonly messageId?: string; readonly nonce: Timestamp }

/** A shared project's team: its channels, and what is written in them. */
export const TeamChatView = (props: TeamChatViewProps) => {
  const { share } = props.project
  return (
    <main className="team-chat">
      <header className="team-chat-head">
        <h1>Chat</h1>
        {share && <span className="muted clip">{visibleText(share.teamName)}</span>}
      </header>
      {share ? (
        <SharedChat key={`${props.project.id} ${share.teamId} ${share.remoteId}`} {...props} share={share} />
      ) : (
        <Empty icon="chat" title="This project is only yours">
          <p>Share this project with a team (Project settings → Sharing) to chat with teammates here.</p>
        </Empty>
      )}
    </main>
  )
}

/** The last one that was followed, so that it isn't again whenever the chat opens. */
let followed: Timestamp | undefined

const SharedChat = (props: TeamChatViewProps & { readonly share: ProjectShare }) => {
  const { project, office, focusChannel, share } = props
  const userId = useKnownTeam()?.userId
  const [chosenId, setChosenId] = useState<string>()
  const [soughtId, setSoughtId] = useState<string>()
  const [error, setError] = useState<string>()
  const { channels, members, load } = useChannels(share.teamId, setError)
  const teammates = members.filter(member => member.userId !== userId)
  const pullRequests = useAnswer(api.listPrs, project.id).value ?? NO_PULL_REQUESTS

  const chosen = channels?.find(({ id }) => id === chosenId)
  const own = channels?.find(({ projectId }) => projectId === share.remoteId)
  // The person's choice comes first, then the channel of this project, then the first in the list.
  // A chosen id that isn't in the list yet stays in the state: with `c9` chosen and only `c1` and
  // the project's `c2` loaded, `c2` shows until a load brings `c9`.
  const channel = chosen ?? own ?? channels?.[0]

  const [drivingId, setDrivingId] = useState<string>()
  // Looked up among the current grants, so when the grant goes, the drive closes and the channel
  // is back, though `drivingId` is still set.
  const driving = useGrants().find(({ id }) => id === drivingId)
  // A drive covers the channel, so opening a channel has to close it, or the click would seem to
  // do nothing.
  const openChannel = (channelId: string): void => {
    setChosenId(channelId)
    setDrivingId(undefined)
  }

  // During a drive no channel counts as being viewed, and the channel list marks none as current.
  const viewingId = driving ? undefined : channel?.id
  useEffect(() => {
    setViewing(viewingId)
    // Runs when another channel is shown and when the chat closes, so that no channel stays marked
    // as viewed after the person has left it.
    return () => setViewing(undefined)
  }, [viewingId])

  const follow = useStable(({ channelId, messageId, nonce }: ChannelFocus) => {
    // The same focus can still be in the props when the chat is opened again, and following it
    // twice would undo a choice made since.
    if (nonce === followed) return
    followed = nonce
    if (channelId) setChosenId(channelId)
    setDrivingId(undefined)
    // Without a `messageId` this also drops a message sought earlier.
    setSoughtId(messageId)
    // The channel asked for may not be in the list already held, so the list is loaded again.
    if (channels) void load()
  })
  useEffect(() => {
    if (focusChannel) follow(focusChannel)
  }, [focusChannel, follow])
  // The timer effect in `MessageList` depends on this function. A new one at each draw would
  // scroll to the message again and restart the wait.
  const forgetSought = useStable(() => setSoughtId(undefined))

  // The order matters: the list is loaded before the new channel is chosen, so that its id can be
  // found there. Chosen earlier, it would show the fallback channel until the load ended. If
  // `openDm` fails, the channel on screen stays and the error shows.
  const writeTo = async (otherId: string): Promise<void> => {
    try {
      const id = await api.openDm(share.teamId, otherId)
      await load()
      openChannel(id)
    } catch (problem) {
      setError(errorText(problem))
    }
  }

  return (
    <div className="team-chat-body">
      <ChannelList
        channels={channels ?? []}
        currentId={viewingId}
        teammates={teammates}
        onOpen={openChannel}
        onWrite={otherId => void writeTo(otherId)}
      >
        {/* Not before what stands above it, which would push it away from under the pointer. */}
        {(channels ?? error) && (
          <CodriveList
            projectId={project.id}
            remoteId={share.remoteId}
            {...{ office, members, userId, drivingId }}
            onDrive={setDrivingId}
          />
        )}
      </ChannelList>
      {driving ? (
        <DriveView key={driving.id} grant={driving} onClose={() => setDrivingId(undefined)} />
      ) : channel ? (
        <Talk
          key={channel.id}
          {...props}
          projectId={project.id}
          isChosen={chosen !== undefined}
          {...{ channel, teammates, pullRequests, userId, soughtId, error }}
          name={members.find(member => member.userId === userId)?.name}
          onFound={forgetSought}
          onError={setError}
        />
      ) : (
        <section className="talk">
          {error ? (
            <div className="talk-none" role="alert">
              <p>{error}</p>
              <Button onClick={() => void load()}>Try again</Button>
            </div>
          ) : channels ? (
            <Empty icon="chat" title="You aren't in this team">
              <p>
                Ask someone in {visibleText(share.teamName)} for an invite code, and join under Settings →
                Account.
              </p>
            </Empty>
          ) : (
            <LoadingLine />
          )}
        </section>
      )}
    </div>
  )
}

/**
 * One fixed array, so that what gets it as a prop sees the same reference at each draw until there
 * is an answer.
 */
const NO_PULL_REQUESTS: readonly PrSummary[] = []
