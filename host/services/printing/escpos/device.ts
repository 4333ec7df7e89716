/** A printer for one job: opened, given all its bytes, gone. */
export interface Device {
  /** Names the physical device, which takes one job at a time. */
  key: string
  openLimit: number
  /** The time that the line itself needs; absent where it does not count. */
  bytesPerSecond?: number
  open(): Promise<void>
  /** Settles once every byte is out and the device is closed. */
  send(bytes: Buffer): Promise<void>
  /** Drops what has not been sent, so that a failed job does not print later. */
  destroy(): void
}
