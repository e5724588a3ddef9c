/** Tries the connection out with one very small request, sent the way an agent's turn is. */
import { sideCall } from './sideCall'

/** Gives the reply. What it fails with is for the person. */
export const testConnection = async (): Promise<string> => {
  const role = 'Reply with exactly what the user asks for.'
  const reply = (await sideCall('connection check', role, 'Reply with exactly: connected')).trim()
  if (!reply) throw new Error('No reply came back.')
  return reply
}
