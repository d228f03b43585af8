/** Script text that declares `exported`, an object with the file's exports. See script-text.ts. */
declare module '*?script' {
  const text: string
  export default text
}
