/** Judging a step, and asking the person. What a command would do is worked out in `src/main/steps`. */
import type { Room } from '../methods'
import type { PendingPermission } from './permissions'
import { permissionsMethods } from './permissions'
import { sitesMethods } from './sites'
import { stepJudgementMethods } from './stepJudgement'

class PermissionsFields {
  /** Steps that wait for the person's leave, by the request's id; folders that agents ask to read. */
  readonly permissions = new Map<string, PendingPermission>()
  readonly readAsks = new Map<string, Promise<boolean | undefined>>()
  /** How long card work waits for leave before the card parks. */
  permissionParkMs = 600_000
}

export const permissionsRoom = {
  methods: [permissionsMethods, sitesMethods, stepJudgementMethods],
  fields: () => new PermissionsFields(),
} as const satisfies Room
