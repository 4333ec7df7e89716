import type { Id } from '@/common/id'

/** What a sale needs of a row of `tables`. */
export interface CartTable {
  id: Id
  number: string
  type?: string | null
  capacity?: number | null
  status?: number
  min_consumption?: number | null
  service_fee_enabled?: number | null
  service_fee_type?: string | null
  service_fee?: number | null
}

export const ROOM = '包间'

export const isRoom = ({ type }: Pick<CartTable, 'type'>): boolean => type === ROOM
