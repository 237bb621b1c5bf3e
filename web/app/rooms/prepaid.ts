import type { Room } from '../room.ts'

export const prepaid: Room = {}
