/** Where Google stands, by the word of Antigravity's `agy`. */
import { PRODUCT_NAME } from '../../../shared/app/brand'
import type { ServiceRow } from '../../../shared/channels/connection'
import { agySession, probeAgyUsage } from '../../runtimes/google/probe'
import { AGY_INSTALL_COMMAND, agyVersion, installedAgy } from '../../runtimes/google/program'
import { toolEnv } from '../../runtimes/installFolders'
import { compareVersions } from '../../runtimes/versions'
import { rowsOf } from './rowCache'

const OLDEST = '1.5.1'
/**
 * From 1.5.1 up to this version agy is accepted but not asked for its usage. So 1.5.21 passes the
 * check against OLDEST and is then judged by a session alone.
 */
const OLDEST_WITH_USAGE = '1.5.22'

const row = rowsOf('google', AGY_INSTALL_COMMAND)

/** It never fails; trouble is a state, too. */
export const checkGoogle = async (): Promise<ServiceRow> => {
  const env = toolEnv()
  const program = installedAgy(env)
  if (!program) return row('notInstalled')
  const version = await agyVersion(program, env)
  if (!version) {
    const message = "Antigravity is installed but doesn't start. Reinstall it, then check again."
    return row('problem', { message })
  }
  if (compareVersions(version, OLDEST) < 0) {
    const message = `Your Antigravity (${version}) is too old for ${PRODUCT_NAME}. Update it to continue.`
    return row('outdated', { version, message })
  }

  const usage =
    compareVersions(version, OLDEST_WITH_USAGE) < 0 ? undefined : await probeAgyUsage(program, env)
  // The session decides in two cases: agy is too old for the usage question, or its answer was
  // 'unknown'. A usage answer of any other kind stands, and no session is started.
  const probe = usage && usage.kind !== 'unknown' ? usage : await agySession(program, env)
  if (probe.kind === 'signedOut') return row('signedOut', { version })
  if (probe.kind === 'problem') return row('problem', { version, message: probe.message })
  // After a session `windows` can be undefined. The row is connected all the same, just without
  // limits.
  return row('connected', { version, plan: 'Google AI', limits: probe.windows })
}
