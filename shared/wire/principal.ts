import type { DeviceProfile } from '../access/device-profile.ts'

/** Who this device is signed in as, as the shop server named it. */
export interface Principal {
  kind: 'owner' | 'device' | 'staff'
  deviceId?: string
  storeId?: string
  staffId?: string
  /** What a device is for, where it is no till. */
  profile?: DeviceProfile
  [member: string]: unknown
}
