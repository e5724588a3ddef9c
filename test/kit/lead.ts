/** Talking with the lead of an opened office. */
import { expect, vi } from 'vitest'
import type { Upload } from '../../src/shared/chat/chat'
import type { OpenedOffice } from './office'

export const say = ({ office }: OpenedOffice, text: string, uploads: readonly Upload[] = []): void =>
  office.act({ type: 'send', agentId: 'lead', text, uploads })

/** Waits until the lead has nothing more to do. */
export const idle = ({ office }: OpenedOffice): Promise<void> =>
  vi.waitFor(
    () => expect(office.mustGet('lead')).toMatchObject({ running: false, info: { status: 'idle' } }),
    { interval: 20 },
  )
