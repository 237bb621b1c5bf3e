/** Who this device is signed in as, as the shop server named it. */
export interface Principal {
  kind: 'owner' | 'device' | 'staff'
  deviceId?: string
  storeId?: string
  staffId?: string
  [member: string]: unknown
}
