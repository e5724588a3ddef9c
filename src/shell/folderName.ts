/** The name of the folder that is made for a project. */
import { cutText } from '../shared/basics/cutText'

/** In characters. No system takes a name of more than 255 bytes, and a path has to hold more than the folder. */
const LONGEST = 60

/** A project's name as a folder can have it on this system. The project itself keeps the name as it was typed. */
export const folderNameOf = (name = '', platform: NodeJS.Platform = process.platform): string => {
  const onWindows = platform === 'win32'
  // These would lead to other folders, or stand for something else.
  const plain = cutText(name.trim().replaceAll(onWindows ? /[/:\\<>"|?*]/g : /[/:]/g, '-'), LONGEST).trim()
  const kept = onWindows ? plain.replace(/[. ]+$/, '').replace(WINDOWS_DEVICE, '$&-') : plain
  return /^\.*$/.test(kept) ? 'Untitled' : kept
}

/** Windows takes a file of such a name for the device, whatever its ending. */
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i
