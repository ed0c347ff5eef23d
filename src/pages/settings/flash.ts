/** Says for a moment what came of a control. */
export type Flash = (message: string, tone?: 'success' | 'danger') => void
