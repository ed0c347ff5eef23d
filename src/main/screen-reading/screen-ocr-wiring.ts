/** Screen OCR isn't part of this version; its disposer has nothing to undo. */
export function initScreenOcr(): () => void {
  return () => {}
}
