/*
 * Requests tool setup from the engine and passes on progress events.
 */
import { event, request } from './socket'

export const setupApi = {
  setupTools: request('setup:tools'),
  setupInstall: request('setup:install'),
  onSetupProgress: event('setup:progress'),
}
