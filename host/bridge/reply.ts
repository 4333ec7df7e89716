/** What a request channel answers: `data` on success, a readable `error` on failure. */
export type Reply<Data = void> =
  | (Data extends void ? { success: true; data?: undefined } : { success: true; data: Data })
  | { success: false; error: string; data?: undefined }
