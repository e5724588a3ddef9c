/** Judging a step, and asking the person. What a command would do is worked out in `src/main/steps`. */
import type { Room } from '../methods'
import { broughtProgramsMethods } from './broughtPrograms'
import { keptQuestionsMethods } from './keptQuestions'
import type { PendingPermission, SharedAnswer } from './permissions'
import { permissionsMethods } from './permissions'
import { sitesMethods } from './sites'
import { stepJudgementMethods } from './stepJudgement'

class PermissionsFields {
  /** Steps that wait for the person's leave, by the request's id. */
  readonly permissions = new Map<string, PendingPermission>()
  /** The questions that several agents may wait for, by the folder that each is about. */
  readonly sharedAsks = new Map<string, Promise<SharedAnswer>>()
  /** How long card work waits for leave before the card parks. */
  permissionParkMs = 600_000
}

export const permissionsRoom = {
  methods: [
    permissionsMethods,
    broughtProgramsMethods,
    keptQuestionsMethods,
    sitesMethods,
    stepJudgementMethods,
  ],
  fields: () => new PermissionsFields(),
} as const satisfies Room
