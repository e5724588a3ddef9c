/** The tool servers that agents use. A tool reads its input and words its answer; what it does is another room's method. */
import type { Room } from '../methods'
import { toolServersMethods } from './toolServers'

export const toolsRoom = {
  methods: [toolServersMethods],
} as const satisfies Room
