/** How the person is alerted: a sound, a notification and the window, as their settings have it. */
import type { Alert } from '../../../shared/app/settings'
import type { View } from '../../../shared/app/view'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { preview } from '../../../shared/chat/reply'
import { appView } from '../../basics/appView'
import { send } from '../send'
import { DEFAULT_SETTINGS, getSettings } from '../settings'
import { app } from '../state'
import { hiddenWindow, showWindow } from '../window'
import type { AttentionItem, AttentionItems } from './attentionGate'
import { playSound } from './sounds'

type Reason = AttentionItem['reason']

/** Whether the person has the window before them. */
export const isLooking = (): boolean => {
  if (hiddenWindow) return process.env.TEST_WINDOW_FOCUSED === '1'
  return app.win !== undefined && app.win.focused && app.win.visible
}

export const chime = (reason: Reason): void => {
  const { sound, status } = getSettings()
  if (status === 'dnd' || !alertFor(reason).chime) return
  record({ kind: 'chime', reason })
  playSound(sound)
}

/** Alerts the person to one item, or to several of one reason together. */
export const deliver = (items: AttentionItems): void => {
  if (getSettings().status === 'dnd') return
  const [first] = items
  const { notify, switchTo, bringToFront } = alertFor(first.reason)
  if (notify) post(items)
  if (switchTo) navigate(first, false)
  if (bringToFront && !isLooking()) showWindow()
}

type Notice = { readonly title: string; readonly subtitle: string; readonly body: string }

/** The words of a notification. */
export const noticeOf = (items: AttentionItems, view: View): Notice => {
  const [first] = items
  const agents = new Set(items.map(({ project, agentId }) => `${project.id} ${agentId}`)).size
  const texts = items.map(({ agentName, text }) => {
    const line = preview(text, Infinity)
    return agents === 1 ? line : `${agentName}: ${line}`
  })
  return {
    title:
      agents === 1
        ? `${first.agentName} · ${first.project.name}`
        : `${agents} ${view === 'simple' ? 'people' : 'agents'} ${OF_SEVERAL[first.reason]}`,
    subtitle: OF_ONE[first.reason],
    body: texts.join(' · ').replace(TOO_LONG, '$1…'),
  }
}

const OF_ONE: Readonly<Record<Reason, string>> = {
  needs_you: 'Needs you',
  finished: 'Finished',
  stopped: 'Stopped',
}

const OF_SEVERAL: Readonly<Record<Reason, string>> = {
  needs_you: 'need you',
  finished: 'finished',
  stopped: 'stopped',
}

/** More than 180 characters; "u" keeps an emoji whole. */
const TOO_LONG = /^(.{180}).+$/u

type Alerted =
  | { readonly kind: 'chime'; readonly reason: Reason }
  | ({
      readonly kind: 'notification'
      readonly projectId: string
      readonly agentId: string
      readonly reason: Reason
      /** Does what a click on it does. */
      readonly open: () => void
    } & Notice)

/** What a hidden window would have sounded and posted, for tests; with `DEMO_WATCH` also what a visible one did. */
export const recordedAlerts: (Alerted & { readonly at: Timestamp })[] = []

const record = (alert: Alerted): void => {
  if (hiddenWindow || process.env.DEMO_WATCH === '1') recordedAlerts.push({ ...alert, at: Date.now() })
}

const post = (items: AttentionItems): void => {
  const [first] = items
  const { project, agentId, reason } = first
  const notice = noticeOf(items, appView())
  const open = (): void => {
    showWindow()
    navigate(first, true)
  }
  record({ kind: 'notification', projectId: project.id, agentId, reason, ...notice, open })
  if (hiddenWindow) return
  // A notification here has no place for a subtitle.
  const body = `${notice.subtitle}\n${notice.body}`
  app.win?.notify({ title: notice.title, body, silent: true, onClick: open })
}

/** Has the window show what an item is about. Without force it may hold the move while the person is busy. */
const navigate = ({ project, agentId, key = '' }: AttentionItem, force: boolean): void =>
  send('app:navigate', project.id, agentId, {
    force,
    ...(key.startsWith('card:') && { cardId: key.slice('card:'.length) }),
    ...(key.startsWith('autopilot:') && { view: 'autopilot' }),
  })

/** The window's settings are kept as they came, so a choice may be missing. */
const alertFor = (reason: Reason): Alert => {
  const name = reason === 'needs_you' ? 'needsYou' : 'finished'
  return { ...DEFAULT_SETTINGS[name], ...getSettings()[name] }
}
