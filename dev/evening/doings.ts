/** Who did something at a till, and who let them: people note it themselves, apart from what the program writes. */
export interface Doing {
  deviceId: string
  from: number
  by: string
  agreed?: string
}
