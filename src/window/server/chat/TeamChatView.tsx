import { use, useEffect, useState } from 'react'
import type { Project, ProjectShare } from '../../../shared/app/projects'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { linksAsWords } from '../../../shared/server/plainMessage'
import type { TeamMember } from '../../../shared/server/teamServer'
import { api } from '../../app/api'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/officeState'
import { useStable } from '../../app/stable'
import { useAnswer } from '../../app/useAnswer'
import { visibleText } from '../../markdown/visibleText'
import { Empty } from '../../ui/Empty'
import { errorText } from '../../ui/format'
import { LoadingLine } from '../../ui/Loading'
import { CodriveList } from '../codrive/CodriveList'
import { DriveView } from '../codrive/DriveView'
import { useGrants } from '../codrive/useGrants'
import { useTeam } from '../useTeam'
import { ChannelList } from './ChannelList'
import { channelName, messageTo } from './channelNames'
import { ChatComposer } from './ChatComposer'
import type { ChatLinksTo } from './ChatMarkdown'
import { ChatLinks } from './ChatMarkdown'
import { MessageList } from './MessageList'
import { threadContext } from './threadContext'
import { setViewing } from './unread'
import { useChannels } from './useChannels'
import { useMessages } from './useMessages'
import './TeamChatView.css'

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
  const { project, office, focusChannel, share, onOpenCard, onOpenNote, onOpenAgent } = props
  const { act } = use(OfficeContext)
  const [team] = useTeam()
  const userId = team?.userId
  const [chosenId, setChosenId] = useState<string>()
  const [soughtId, setSoughtId] = useState<string>()
  const [error, setError] = useState<string>()
  const { channels, load } = useChannels(share.teamId, setError)
  const members = useAnswer(api.teamMembers, share.teamId).value ?? NO_MEMBERS
  const pullRequests = useAnswer(api.listPrs, project.id).value ?? []
  const teammates = members.filter(member => member.userId !== userId)

  const chosen = channels?.find(({ id }) => id === chosenId)
  const own = channels?.find(({ projectId }) => projectId === share.remoteId)
  const channel = chosen ?? own ?? channels?.[0]
  const messages = useMessages(channel?.id, setError)

  const [drivingId, setDrivingId] = useState<string>()
  const driving = useGrants().find(({ id }) => id === drivingId)
  const openChannel = (channelId: string): void => {
    setChosenId(channelId)
    setDrivingId(undefined)
  }

  const viewingId = driving ? undefined : channel?.id
  useEffect(() => {
    setViewing(viewingId)
    return () => setViewing(undefined)
  }, [viewingId])

  const follow = useStable(({ channelId, messageId, nonce }: ChannelFocus) => {
    if (nonce === followed) return
    followed = nonce
    if (channelId) setChosenId(channelId)
    setDrivingId(undefined)
    setSoughtId(messageId)
    if (channels) void load()
  })
  useEffect(() => {
    if (focusChannel) follow(focusChannel)
  }, [focusChannel, follow])
  const found = useStable(() => setSoughtId(undefined))

  const writeTo = async (otherId: string): Promise<void> => {
    try {
      const id = await api.openDm(share.teamId, otherId)
      await load()
      openChannel(id)
    } catch (problem) {
      setError(errorText(problem))
    }
  }

  const send = async (body: string, agentIds: readonly string[]): Promise<boolean> => {
    if (!channel) return false
    const context = threadContext(messages ?? [])
    try {
      await api.chatSend(channel.id, body, [])
    } catch (problem) {
      setError(errorText(problem))
      return false
    }
    setError(undefined)
    const from = members.find(member => member.userId === userId)?.name ?? 'A teammate'
    for (const agentId of agentIds) {
      act?.({
        type: 'chat_ask',
        agentId,
        text: linksAsWords(body),
        channelId: channel.id,
        channelName: channelName(channel),
        from,
        context,
      })
    }
    return true
  }

  const linksTo = { projectId: project.id, office, userId, onOpenCard, onOpenNote, onOpenAgent }
  return (
    <div className="team-chat-body">
      <ChannelList
        channels={channels ?? []}
        currentId={viewingId}
        teammates={teammates}
        onOpen={openChannel}
        onWrite={otherId => void writeTo(otherId)}
      >
        <CodriveList
          projectId={project.id}
          remoteId={share.remoteId}
          {...{ office, members, userId, drivingId }}
          onDrive={setDrivingId}
        />
      </ChannelList>
      {driving ? (
        <DriveView key={driving.id} grant={driving} onClose={() => setDrivingId(undefined)} />
      ) : (
        <section className="team-chat-talk" aria-label={channel && messageTo(channel)}>
          {!messages && !error && <LoadingLine />}
          <ChatLinks value={linksTo}>
            {messages?.length ? (
              <MessageList key={channel?.id} {...{ messages, userId, soughtId }} onFound={found} />
            ) : (
              <div className="team-chat-none">
                {messages && <p className="muted">No messages yet. Say hi, or share a card or note.</p>}
              </div>
            )}
          </ChatLinks>
          {channel && act && (
            <ChatComposer
              key={channel.id}
              projectId={project.id}
              channelId={channel.id}
              {...{ office, act, teammates, pullRequests, error }}
              placeholder={messageTo(channel)}
              onSend={send}
            />
          )}
          {!channel && error && (
            <p className="team-chat-error" role="alert">
              {error}
            </p>
          )}
        </section>
      )}
    </div>
  )
}

const NO_MEMBERS: readonly TeamMember[] = []
