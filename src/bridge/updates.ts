/*
 * Covers app updates. `selfupdate:state` serves both ways: as a request it is answered once, as an
 * event it calls back until unsubscribed.
 */
import { event, request } from './socket'

export const updatesApi = {
  selfUpdateState: request('selfupdate:state'),
  selfUpdateRun: request('selfupdate:run'),
  selfUpdateDismiss: request('selfupdate:dismiss'),
  selfUpdateCancel: request('selfupdate:cancel'),
  onSelfUpdate: event('selfupdate:state'),
  updateStatus: request('update:status'),
  installUpdate: request('update:install'),
  onUpdateReady: event('update:ready'),
}
