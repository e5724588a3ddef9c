/** The app's own channels: what the window starts from, and its one way to change an office. */
import type { AppSnapshot } from '../../shared/channels/app'
import { WrittenJson, writeRecord } from '../../shared/wire'
import { app, offices } from '../state'
import { handle, listen } from './channels'

export const registerApp = (): void => {
  handle('app:snapshot', snapshot)

  listen('office:act', (projectId, action) => {
    try {
      offices.get(projectId)?.act(action)
    } catch (error) {
      console.error('Action failed', action.type, error)
    }
  })
}

/**
 * Taken, written and answered in one step: events that come later then reach the window later. Every renamed or
 * pinned project asks for all of it again, so each office keeps what it wrote before.
 */
const snapshot = (): WrittenJson<AppSnapshot> => {
  const shown = [...offices].flatMap(([id, office]) => {
    try {
      return [[id, new WrittenJson(office.snapshotJson())] as const]
    } catch (error) {
      console.error(`Couldn't show ${office.projectName}`, error)
      return []
    }
  })
  const answer: Record<keyof Omit<AppSnapshot, 'dev' | 'selfUpdate'>, unknown> = {
    projects: app.projects,
    offices: new WrittenJson(writeRecord(Object.fromEntries(shown))),
    version: 'dev',
  }
  return new WrittenJson(writeRecord(answer))
}
