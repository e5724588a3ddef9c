/*
 * Carries the talk between the page's path dialog and whoever needs a path. A question arrives as
 * an event with an id, requests list, look up or make folders meanwhile, and the chosen path
 * leaves one way under that same id.
 */
import type { PathQuestion } from '../shared/channels/desktop'
import { event, oneWay, request } from './socket'

const onPickPath = event('desktop:pick-path')
const listFolder = request('desktop:folder')
const lookUp = request('desktop:look-up')
const makeFolder = request('desktop:make-folder')
const pathPicked = oneWay('desktop:path-picked')

/** For the page's own dialog for folders and files, where the system has none. */
export const desktopApi = {
  // Gives back the function that ends the subscription.
  onPickPath: (callback: (id: number, question: PathQuestion) => void) => onPickPath(callback),
  listFolder: (path: string | null) => listFolder(path),
  lookUpPath: (folder: string, typed: string) => lookUp(folder, typed),
  makeFolder: (parent: string, name: string) => makeFolder(parent, name),
  pathPicked: (id: number, path: string | null) => pathPicked(id, path),
}
