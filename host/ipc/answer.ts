import { messageOf } from '@/common/error'

interface Failure {
  success: false
  error: string
  data?: undefined
  message?: undefined
}

/** Answers every exception as a failure, also that of a request without its record. */
export async function answer<T>(
  failureLabel: string,
  work: () => T | Promise<T>,
): Promise<T | Failure> {
  try {
    return await work()
  } catch (error) {
    console.error(`${failureLabel}:`, error)
    return { success: false, error: messageOf(error) }
  }
}

/** `answer` for the channels whose failures stand in `message`. */
export async function answerWithMessage<T>(
  failureLabel: string,
  work: () => T | Promise<T>,
): Promise<T | { success: false; message: string }> {
  try {
    return await work()
  } catch (error) {
    console.error(`${failureLabel}:`, error)
    return { success: false, message: messageOf(error) }
  }
}

/** Answers only that it is done. */
export const answerDone = (failureLabel: string, work: () => unknown) =>
  answer(failureLabel, async () => {
    await work()
    return { success: true as const }
  })

export const answerData = <T>(failureLabel: string, work: () => T | Promise<T>) =>
  answer(failureLabel, async () => ({ success: true as const, data: await work() }))
