/** The app's one attention gate: every office reports to it, and the window what it shows. */
import { chime, deliver, isLooking } from './alerts'
import { AttentionGate } from './attentionGate'
import type { AttentionItem } from './attentionGate'

const SETTLE_MS = 2000

export const attentionGate = new AttentionGate({ chime, deliver }, isLooking, SETTLE_MS)

export const handleAttention = (item: AttentionItem): void => attentionGate.add(item)

/** Takes note of what the window shows: a project, and the agent whose chat is open there. */
export const setOnScreen = (projectId: string | undefined, agentId: string | undefined): void => {
  attentionGate.view = { projectId, agentId }
}
