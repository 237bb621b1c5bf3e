import type { DeviceProfile } from '../access/device-profile.ts'

/** The signed-in party, as the shop server describes it. */
export interface Principal {
  kind: 'owner' | 'device' | 'staff'
  deviceId?: string
  storeId?: string
  staffId?: string
  /** The profile of a device that isn't a till. */
  profile?: DeviceProfile
  [member: string]: unknown
}
