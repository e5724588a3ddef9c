import { offices } from '../app/state'
import type { Ask } from '../office/turns/oneShotCalls'

/** A short question whose cost counts for a project, while that is open. */
export const askFor = (ask: Ask, projectId = ''): Ask => offices.get(projectId)?.onSide(ask) ?? ask
