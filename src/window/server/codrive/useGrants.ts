import { useEffect, useState } from 'react'
import type { DriveGrant } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'

/** Who drives which agent now, of those that the person lent or was lent. */
export const useGrants = (): readonly DriveGrant[] => {
  const [grants, setGrants] = useState<readonly DriveGrant[]>([])
  useEffect(() => {
    let isNewer = false
    const stop = api.onDriveGrants(told => {
      isNewer = true
      setGrants(told)
    })
    // It only gives what the engine has already, and what changes is told.
    void api.driveGrants().then(known => {
      if (!isNewer) setGrants(known)
    })
    return () => {
      isNewer = true
      stop()
    }
  }, [])
  return grants
}
