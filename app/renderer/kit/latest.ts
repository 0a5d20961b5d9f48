/**
 * For answers that come late. Take a ticket before the wait, ask it afterwards:
 * `const current = turn(); await …; if (!current()) return;`
 */
export function latest(): () => () => boolean {
  let newest = 0;
  return () => {
    const mine = ++newest;
    return () => mine === newest;
  };
}
