/** What the window may ask. An action checks what it is given and calls another room's method. */
import type { Room } from '../methods'
import { actionsMethods } from './act'

export const actionsRoom = {
  methods: [actionsMethods],
} as const satisfies Room
