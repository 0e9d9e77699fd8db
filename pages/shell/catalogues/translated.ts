/**
 * The same keys as in `Texts`, with the texts of another language. A key that is missing does not compile. A text that
 * takes a `count` can have another form for the number one, under its key and "_one".
 */
export type Translated<Texts> = {
  readonly [Key in keyof Texts]: Texts[Key] extends string
    ? string
    : Texts[Key] extends readonly string[]
      ? readonly string[]
      : Translated<Texts[Key]>;
} & { readonly [Key in CountedIn<Texts> as `${Key}_one`]?: string };

type CountedIn<Texts> = {
  [Key in keyof Texts & string]: Texts[Key] extends `${string}{{count}}${string}` ? Key : never;
}[keyof Texts & string];
