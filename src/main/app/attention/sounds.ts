import { execFile } from 'node:child_process'
import { SOUNDS } from '../../../shared/app/settings'
import type { Sound } from '../../../shared/app/settings'
import { hiddenWindow } from '../window'

/** Plays a notification sound. Only macOS has these sounds and this player; elsewhere it stays silent. */
export const playSound = (sound: Sound): void => {
  if (hiddenWindow || !SOUNDS.includes(sound)) return
  execFile('/usr/bin/afplay', [`/System/Library/Sounds/${sound}.aiff`], () => {
    // A sound that can't be played is no loss.
  })
}
