import { event, oneWay, request } from './socket'

const onPickFolder = event('desktop:pick-folder')
const listFolders = request('desktop:folders')
const makeFolder = request('desktop:make-folder')
const folderPicked = oneWay('desktop:folder-picked')

/** For the page's own folder dialog, where the system has none. */
export const desktopApi = {
  onPickFolder: (callback: (id: number, title: string) => void) => onPickFolder(callback),
  listFolders: (path: string | null) => listFolders(path),
  makeFolder: (parent: string, name: string) => makeFolder(parent, name),
  folderPicked: (id: number, path: string | null) => folderPicked(id, path),
}
