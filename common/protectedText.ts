/** How a stored secret begins that only the host can read. */
export const protectedPrefix = 'protected:v1:'

export const isProtected = (text: string): boolean => text.startsWith(protectedPrefix)
