/*
 * Draws a person's initials and, on request, a dot for their presence. The status comes from this
 * app's own settings, whatever `name` is given, and counts as available until settings are there.
 * The profile menu uses the same status and tones, so both show the same colour.
 */
import type { PresenceStatus } from '../../shared/app/settings'
import { STATUS_LABEL } from '../../shared/app/settings'
import { useSettings } from '../settings/useSettings'
import { AvatarShape } from '../ui/signs/AvatarShape'
import type { DotTone } from '../ui/signs/Dot'
import { Dot } from '../ui/signs/Dot'
import { initials } from './person'

export const STATUS_TONE: Readonly<Record<PresenceStatus, DotTone>> = {
  available: 'ready',
  away: 'needs',
  dnd: 'error',
}

/** What the person tells their team about whether they are there. */
export const useStatus = (): PresenceStatus => useSettings()?.status ?? 'available'

type PersonAvatarProps = {
  readonly name: string
  readonly withStatus: boolean
  /** In pixels. */
  readonly size?: number
}

export const PersonAvatar = ({ name, withStatus, size = 28 }: PersonAvatarProps) => {
  const status = useStatus()
  // Without a status the mark is `false`, but `useStatus` still runs above, as hooks may not be
  // skipped.
  const dot = withStatus && <Dot tone={STATUS_TONE[status]} label={STATUS_LABEL[status]} />
  return (
    <AvatarShape size={size} mark={dot}>
      {initials(name)}
    </AvatarShape>
  )
}
