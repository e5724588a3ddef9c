import { AppWindow } from '../../src/shell/appWindow'

/** The engine's window before it has opened, for a test that watches what it is told. */
export const unopenedWindow = (): AppWindow =>
  new AppWindow({
    title: '',
    width: 0,
    height: 0,
    background: { light: '', dark: '' },
    appearance: 'system',
    hidden: true,
    page: { folder: '' },
    handlers: { request: () => undefined, message: () => undefined },
    fileFor: async () => undefined,
    isProjectSession: () => false,
  })
