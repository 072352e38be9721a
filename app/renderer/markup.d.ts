/** Markup with its fragments, as text. */
declare module '*.html' {
  const markup: string;
  export default markup;
}
