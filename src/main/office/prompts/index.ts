/** What agents are told: their instructions, and what stands around a turn's prompt. */
import type { Room } from '../methods'
import { askAreaNote, askOr } from '../turns/oneShotCalls'
import { elsewhereMethods } from './elsewhere'
import { promptsMethods } from './prompts'
import { turnContextMethods } from './turnContext'

class PromptsFields {
  areaNoteAsk = askOr('FAKE_AREA_NOTE', askAreaNote)
}

export const promptsRoom = {
  methods: [elsewhereMethods, promptsMethods, turnContextMethods],
  fields: () => new PromptsFields(),
} as const satisfies Room
