import { expect, test } from "vitest";
import { findAddresses } from "./addresses";

test.each([
  ["看https://a.org看看，https://a.org/b这个", ["https://a.org", "https://a.org/b"]],
  ["http://localhost:3000/打不开 http://[::1]:80에서", ["http://localhost:3000/", "http://[::1]:80"]],
  ["https://a.org/x和https://b.org/y👍", ["https://a.org/x", "https://b.org/y"]],
  ["（见https://a.org/x）「https://a.org/y」“https://a.org/z”", ["x", "y", "z"].map((name) => `https://a.org/${name}`)],
  [
    "https://a.org/x(官网) https://a.org/y,然后 https://a.org/z……",
    ["x", "y", "z"].map((name) => `https://a.org/${name}`),
  ],
  ["`https://a.org/x`和**https://a.org/y**", ["https://a.org/x", "https://a.org/y"]],
  ["[https://a.org/x](https://a.org/y)", ["https://a.org/x", "https://a.org/y"]],
  ["https://a.org/wiki/Tide_(sea).", ["https://a.org/wiki/Tide_(sea)"]],
])("%s", (text, addresses) => expect(findAddresses(text).map(({ address }) => address)).toEqual(addresses));
