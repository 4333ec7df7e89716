import type { Id } from '@/common/id'
import type { Row } from '@/host/db/connection'
import type { PushedType } from '@/host/services/sync/dataTypes'
import type { Fields } from '@/host/services/sync/fields'

/** A changed row as head office gets it. */
export interface Frame {
  id: Id
  operation: 'UPSERT' | 'DELETE'
  data: Fields
  version: unknown
  updatedAt: unknown
}

/** A frame with the row that it carries; a deletion has none. */
export interface Outgoing {
  frame: Frame
  row?: Row
}

export type Collected = Map<PushedType, Outgoing[]>
