/** Where ChatGPT stands, by the word of Codex. */
import { PRODUCT_NAME } from '../../../shared/app/brand'
import { SYSTEM } from '../../../shared/app/systemWords'
import type { ServiceRow } from '../../../shared/channels/connection'
import { resolveAcp } from '../../runtimes/acp/catalogue'
import { probeCodex } from '../../runtimes/chatgpt/probe'
import { canInstallCodex, codexInstallLine, codexProgram, codexVersion } from '../../runtimes/chatgpt/program'
import { toolEnv } from '../../runtimes/installFolders'
import { rowsOf } from './rowCache'

const AGENTS_NEED = `ChatGPT isn't fully included in this copy of ${PRODUCT_NAME}. Update ${PRODUCT_NAME}, then press Check again.`

/** It never fails; trouble is a state, too. */
export const checkChatgpt = async (): Promise<ServiceRow> => {
  // Made anew for each check, so the install line is worked out each time and not once at load.
  const row = rowsOf('chatgpt', codexInstallLine())
  const env = toolEnv()
  const program = codexProgram(env)
  const hasAdapter = resolveAcp('codex') !== undefined
  // The person's own Codex is of no use to agents without the adapter, which Install brings.
  if (!program || (!hasAdapter && canInstallCodex())) return row('notInstalled')
  const version = await codexVersion(program, env)
  if (!version) {
    const message = `ChatGPT's part of the app doesn't start on this ${SYSTEM.computer}. Update the app, then check again.`
    return row('problem', { message })
  }

  const probe = await probeCodex(program, env)
  // Only 'signedOut' keeps its own state; whatever else isn't 'connected' becomes 'problem'. Both
  // carry the version and the probe's message.
  if (probe.kind !== 'connected') {
    return row(probe.kind === 'signedOut' ? 'signedOut' : 'problem', { version, message: probe.message })
  }
  // Without windows the spread of 0 adds nothing, so `limits` is absent rather than an empty list.
  // A missing adapter gets this far only when canInstallCodex() said no. Install can't help then,
  // so the row stays connected and `agentsNeed` asks for an update of the app.
  return row('connected', {
    version,
    plan: probe.plan,
    detail: probe.email,
    ...(probe.windows.length && { limits: probe.windows }),
    ...(!hasAdapter && { agentsNeed: AGENTS_NEED }),
  })
}
