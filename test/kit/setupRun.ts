/** Runs once around all tests: whatever they put into the temporary folder goes when the last has ended. */
import { mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { keepDoor } from './teamServer/door'

export default async function setupRun(): Promise<() => Promise<void>> {
  const folder = await mkdtemp(join(await realpath(tmpdir()), 'halvo-'))
  process.env.TMPDIR = folder
  // Each program would read them as it starts, and tests talk to this computer only.
  for (const name of ['NODE_EXTRA_CA_CERTS', 'SSL_CERT_FILE', 'SSL_CERT_DIR']) delete process.env[name]
  const endTeamServer = await keepDoor()
  return () => {
    endTeamServer()
    // Programs that were just told to end may still be writing.
    return rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 })
  }
}
