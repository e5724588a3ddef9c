/** The app's own channels: what the window starts from, and its one way to change an office. */
import { app, offices } from '../state'
import { handle, listen } from './channels'

export const registerApp = (): void => {
  handle('app:snapshot', () => ({
    projects: app.projects,
    offices: Object.fromEntries([...offices].map(([id, office]) => [id, office.snapshot()])),
    version: 'dev',
  }))

  listen('office:act', (projectId, action) => {
    try {
      offices.get(projectId)?.act(action)
    } catch (error) {
      console.error('Action failed', action.type, error)
    }
  })
}
